const MAX_STEPS = 24;

const DIAGRAM_START =
  /^(?:%%|---|(?:flowchart|graph|sequenceDiagram|stateDiagram|classDiagram|erDiagram|journey|gantt|pie|mindmap|timeline|quadrantChart)\b)/i;
const BULLET = /^(?:[-*•]|\d+[.)])\s+/;
const ARROW = /[→➜➝⟶⇒＞]|-+>|=+>/;
const CONNECTOR = /^(?:[↓↑↘↗↙↖→←➜➝⟶⇒]|[-=|: ]{2,})$/;
/** Programs and their output have the other signs too: "->" within some lines, and lines of dashes. */
const SIGN_OF_STEPS = /[→➜➝⟶⇒＞]|^(?:-+>|[↓↑↘↗↙↖←]$|[|: ]{2,}$)/;

/**
 * Turns a short list of steps into flowchart source. Diagram source is only trimmed, and any other text is not changed.
 * @param isDiagram Whether the text is meant as a diagram. Otherwise it may as well be a program or its output.
 */
export function listToFlowchart(text: string, isDiagram = true): string {
  const trimmed = text.trim();
  if (DIAGRAM_START.test(trimmed)) return trimmed;

  const lines = nonEmpty(trimmed.split('\n'));
  const items = nonEmpty(lines.map((line) => line.replace(BULLET, '')));
  const hasSign = (item: string) => (isDiagram ? ARROW.test(item) || CONNECTOR.test(item) : SIGN_OF_STEPS.test(item));
  const isSequence =
    items.some(hasSign) || items.every((item) => ARROW.test(item)) || lines.every((line) => BULLET.test(line));
  if (items.length < 2 || !isSequence) return text;

  const steps = stepsOf(items);
  if (steps.length > MAX_STEPS) return text;
  return [
    'flowchart TD',
    // The diagram syntax has no backslash escapes.
    ...steps.map((step, index) => `  N${index}["${step.replaceAll('"', '#quot;')}"]`),
    ...steps.slice(1).map((_step, index) => `  N${index} --> N${index + 1}`),
  ].join('\n');
}

function stepsOf(items: string[]): string[] {
  if (items.every((item) => ARROW.test(item))) {
    const pieces = nonEmpty(items.flatMap((item) => item.split(ARROW)));
    // A line often begins with the step that ended the one before.
    const steps = pieces.filter((piece, index) => piece !== pieces[index - 1]);
    if (steps.length >= 2) return steps;
  }
  const withoutConnectors = items.filter((item) => !CONNECTOR.test(item));
  return withoutConnectors.length >= 2 ? withoutConnectors : items;
}

const nonEmpty = (texts: string[]) => texts.map((text) => text.trim()).filter(Boolean);
