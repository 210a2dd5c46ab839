import { isRecord } from '@corvask/base/is-record.ts';
import { isPort } from '@corvask/base/web-port.ts';

/** Checks for what the launcher's files hold. Each gives the value as it stands there, and throws a fault that names its place. */
export function valueChecks(fault: (message: string) => Error) {
  const checkFor =
    <T>(isFit: (value: unknown) => value is T, form: string) =>
    (value: unknown, label: string): T => {
      if (isFit(value)) return value;
      throw fault(`${label} must be ${form}.`);
    };
  return {
    requireObject: checkFor(isRecord, 'a JSON object'),
    requireText: checkFor((value): value is string => typeof value === 'string' && value.trim() !== '', 'a non-empty string'),
    requirePort: checkFor(isPort, 'an integer between 1 and 65535'),
    requireFlag: checkFor((value) => typeof value === 'boolean', 'a boolean'),
  };
}
