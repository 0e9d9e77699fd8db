import { fieldsOf } from '@velmor/shared/is-record';

type Schema = Record<string, unknown>;

/**
 * Providers refuse a whole request for one tool schema with a combinator at its top. The branches are merged into one
 * object; the MCP server still validates the input against its own schema.
 */
export function withoutTopCombinators(schema: Schema): Schema {
  const { anyOf, oneOf, allOf, not: _, ...plain } = schema;
  const branchesOf = (list: unknown) => (Array.isArray(list) ? list.map((one) => resolved(schema, one)) : []);
  const choices = [...branchesOf(anyOf), ...branchesOf(oneOf)];
  const always = [plain, ...branchesOf(allOf)];
  if (choices.length === 0 && always.length === 1) return plain;

  const variants = new Map<string, Map<string, unknown>>();
  for (const [name, property] of [...always, ...choices].flatMap((one) => Object.entries(fieldsOf(one.properties)))) {
    variants.set(name, (variants.get(name) ?? new Map()).set(JSON.stringify(property), property));
  }
  const properties = [...variants].map(([name, forms]) => {
    const all = [...forms.values()];
    return [name, all.length === 1 ? all[0] : { anyOf: all }];
  });
  const inEveryChoice = choices
    .flatMap(requiredOf)
    .filter((name) => choices.every((one) => requiredOf(one).includes(name)));
  const required = [...new Set([...always.flatMap(requiredOf), ...inEveryChoice])];
  return { ...plain, properties: Object.fromEntries(properties), required };
}

/** Follows a reference into the same schema. */
function resolved(root: Schema, branch: unknown): Schema {
  const { $ref, ...own } = fieldsOf(branch);
  if (typeof $ref !== 'string' || !$ref.startsWith('#/')) return own;
  const target = $ref
    .split('/')
    .slice(1)
    .reduce((node, key) => fieldsOf(node[key]), root);
  return { ...target, ...own };
}

function requiredOf({ required }: Schema): unknown[] {
  return Array.isArray(required) ? required : [];
}
