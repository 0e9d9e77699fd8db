const REFERENCE = /\{env:([^{}]*)\}/g;

/** The names of all `{env:NAME}` in a text. */
export function referencedVariables(text: string): string[] {
  return Array.from(text.matchAll(REFERENCE), ([, name = '']) => name);
}

/** One pass: a value that itself looks like a reference stays as it is. */
export function resolveReferences(text: string, lookUp: (name: string) => string): string {
  return text.replace(REFERENCE, (_, name: string) => lookUp(name));
}
