// What the address of the owner's page answers while Brivora starts: the supervisor's answer at first, later the runtime's.

export interface StartingStep {
  /** What is being done; empty when that needs no mention. */
  starting: string;
  /** The share that is done, where it is known. */
  done?: number;
}

/** All of it goes with status 503: the page loads itself anew, and a web server or program in between keeps nothing and asks again. */
export function startingAnswer(path: string, step: StartingStep): { headers: Record<string, string>; body: string } {
  // A page that was open reads why.
  if (path.startsWith('/api/'))
    return { headers: headersFor('application/json'), body: JSON.stringify({ ...step, error: 'Brivora is starting.' }) };
  return {
    headers: headersFor('text/html; charset=utf-8'),
    body: `<!doctype html><html lang="en"><meta charset="utf-8">
<meta name="viewport" content="width=device-width"><meta http-equiv="refresh" content="1"><title>Brivora</title>
<body style="font: 1rem system-ui; margin: 20vh auto; padding: 0 1rem; max-width: 30rem; text-align: center"><p>${sentenceOf(step)}</p></body></html>`,
  };
}

const headersFor = (type: string) => ({ 'content-type': type, 'cache-control': 'no-store' });

const sentenceOf = ({ starting, done }: StartingStep): string =>
  `${starting || 'Brivora starts'}${done === undefined ? '' : `: ${Math.floor(done * 100)} %`}. This page opens by itself.`;
