import { stripVTControlCharacters } from 'node:util';

/** What "zarn debug config" says is wrong with one configuration file. */
export interface ZarnConfigError {
  filePath: string;
  isSyntaxError: boolean;
  /** Each is a list of keys from the top level down. */
  fieldPaths: string[][];
  /** `message` is the text of the line before the path. */
  fieldInfos: { path: string[]; message: string }[];
  rawMessage: string;
}

const SYNTAX_ERROR = /Config file at .+ is not valid JSON/;
const FIELD_ERRORS = 'Configuration is invalid at ';
const BULLET = /^[^\w\s]/;
const TRAILING_PATH = /([\w-]+(?:\.[\w-]+)*)\s*$/;
/** A line such as "expected object, received string" ends like one with a path. */
const TYPE_WORDS = ['object', 'string', 'number', 'boolean', 'array', 'null', 'undefined', 'integer', 'any', 'unknown'];

/** Null when the output has neither of the two known forms, or names neither file. */
export function parseZarnConfigError(
  output: string,
  globalPath: string,
  workspacePath: string,
): ZarnConfigError | null {
  const text = stripVTControlCharacters(output);
  const lines = text.split('\n');
  const isSyntaxError = SYNTAX_ERROR.test(text);
  const heading = lines.findIndex((line) => line.includes(FIELD_ERRORS));
  const filePath = [globalPath, workspacePath].find((path) => text.includes(path));
  if (!filePath || (!isSyntaxError && heading < 0)) return null;

  const fieldInfos = heading < 0 ? [] : lines.slice(heading + 1).flatMap(fieldInfoOf);
  const fieldPaths = fieldInfos.map(({ path }) => path);
  return { filePath, isSyntaxError, fieldPaths, fieldInfos, rawMessage: text.trim() };
}

/** The messages about one entry of the `mcp` or `agent` map, one per line. */
export function formatFieldErrors(error: ZarnConfigError, section: 'mcp' | 'agent', name: string): string {
  if (error.isSyntaxError || error.fieldInfos.length === 0) return error.rawMessage;
  return error.fieldInfos
    .filter(({ path }) => path[0] === section && path[1] === name)
    .map(({ path, message }) => (path.length > 2 ? `${message} ${path.slice(2).join('.')}` : message))
    .join('\n');
}

function fieldInfoOf(line: string): ZarnConfigError['fieldInfos'] {
  const match = BULLET.test(line) ? TRAILING_PATH.exec(line) : null;
  const dotted = match?.[1];
  if (!dotted || TYPE_WORDS.includes(dotted)) return [];
  return [{ path: dotted.split('.'), message: line.slice(0, match.index).trim() }];
}
