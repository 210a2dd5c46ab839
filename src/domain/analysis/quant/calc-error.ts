/** Where in a script something stands, both counted from 1. */
export interface Position {
  line: number;
  col: number;
}

export type CalcErrorKind =
  | 'syntax'
  | 'reflex' // a habit from other languages
  | 'type'
  | 'arity'
  | 'insufficient-bars'
  | 'undeclared-name'
  | 'unknown-function'
  | 'data-source'; // no fault of the script

/** What an agent is told about a script that failed. */
export interface CalcDiagnostic {
  kind: CalcErrorKind;
  message: string;
  line?: number;
  col?: number;
  suggestion?: string;
}

export class CalcError extends Error {
  override name = 'CalcError';
  readonly diagnostic: CalcDiagnostic;

  constructor(kind: CalcErrorKind, message: string, at: Partial<Position> = {}, suggestion?: string) {
    const { line, col } = at;
    const place = [line !== undefined && `line ${line}`, col !== undefined && `col ${col}`].filter(Boolean).join(', ');
    super(place ? `${message} (${place})` : message);
    this.diagnostic = { kind, message, ...at, ...(suggestion && { suggestion }) };
  }
}
