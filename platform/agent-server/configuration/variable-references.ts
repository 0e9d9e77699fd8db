const REFERENCE = /\{env:([^{}]*)\}/g;

/** The names of all `{env:NAME}` in a text. */
export function referencedVariables(text: string): string[] {
  return Array.from(text.matchAll(REFERENCE), ([, name = '']) => name);
}

/** Replaces the references in one pass: a value that looks like a reference is not replaced again. */
export function resolveReferences(text: string, lookUp: (name: string) => string): string {
  return text.replace(REFERENCE, (_, name: string) => lookUp(name));
}
