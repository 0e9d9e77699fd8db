/** The pages know two tools by other names than models do: the instructions say "subagent", and providers allow no dot. */
const OTHER_NAMES = [
  { stored: 'task', forModel: 'subagent' },
  { stored: 'automation.propose', forModel: 'automation_propose' },
];

const MAX_NAME_LENGTH = 64;

/** Also for a name that a model made up: a provider would refuse every later request with it in the conversation. */
export function nameForModel(stored: string): string {
  const other = OTHER_NAMES.find((names) => names.stored === stored);
  return other?.forModel ?? (stored.replace(/[^\w-]/g, '_').slice(0, MAX_NAME_LENGTH) || 'unnamed');
}

export function storedName(forModel: string): string {
  return OTHER_NAMES.find((names) => names.forModel === forModel)?.stored ?? forModel;
}
