/** A credential that passes its test without any request, so that the first steps can be tried without a vendor's account. */
export interface OnboardingMock {
  wireShape: 'openai-chat';
  baseUrl: string;
  model: string;
  apiKey: string;
}

/** Undefined unless the environment asks for it. */
export function readOnboardingMock(env: NodeJS.ProcessEnv): OnboardingMock | undefined {
  if (env['BRIVORA_ONBOARDING_TEST'] !== '1' || env['BRIVORA_CREDENTIAL_TEST_MODE'] !== 'mock') return undefined;
  return {
    wireShape: 'openai-chat',
    // By default an address at which nothing answers.
    baseUrl: env['BRIVORA_ONBOARDING_AI_BASE_URL']?.trim() || 'http://127.0.0.1:0/v1',
    model: 'brivora-onboarding-test',
    apiKey: env['BRIVORA_ONBOARDING_AI_KEY']?.trim() || 'xk_mock_rv',
  };
}
