const MAX_STEPS = 24;

const DIAGRAM_START =
  /^(?:%%|---|(?:flowchart|graph|sequenceDiagram|stateDiagram|classDiagram|erDiagram|journey|gantt|pie|mindmap|timeline|quadrantChart)\b)/i;
/** The library's other kinds. Those that are ordinary words count only when they stand alone on their line. */
const OTHER_DIAGRAM_START =
  /^(?:(?:C4(?:Context|Container|Component|Dynamic|Deployment)|eventmodeling|gitGraph|requirementDiagram|xychart|(?:architecture|block|cynefin|ishikawa|packet|radar|railroad(?:-(?:ebnf|abnf|peg))?|sankey|swimlane|treemap|treeView|venn|wardley|xychart)-beta)(?![\w-])|(?:architecture|block|info|ishikawa|kanban|packet|requirement|sankey|treemap)[^\S\n]*(?:\n|$))/;
const BULLET = /^(?:[-*•]|\d+[.)])\s+/;
const ARROW = /[→➜➝⟶⇒＞]|-+>|=+>/;
const CONNECTOR = /^(?:[↓↑↘↗↙↖→←➜➝⟶⇒]|[-=|: ]{2,})$/;

/** The arrows of people. Programs and their output have the others, too. */
const WRITTEN_ARROW = /[→➜➝⟶⇒＞↓]/;
/** An entry of a settings file or of a program's output, as in "- name: web". */
const KEY_WITH_VALUE = /^[\w ."'-]+:(?:\s|$)/;
const COLUMNS = /\S(?: {3,}|\t)\s*\S/;

const BOX_DRAWING = /[─│┌┐└┘├┤┬┴┼╔╗╚╝╠╣╦╩╬═║]/;
/** The frame of a box, or a line that only leads from one place of a drawing to another. */
const DRAWN_LINE = /\+[-=]{2,}\+|^[^\S\n]*[|/\\][|/\\v^ ]*$/m;

/**
 * Turns a short list of steps into flowchart source. Diagram source is only trimmed, and any other text is not changed.
 * @param isDiagram Whether the text is meant as a diagram. Otherwise it may as well be a program or its output.
 */
export function listToFlowchart(text: string, isDiagram = true): string {
  const trimmed = text.trim();
  if (DIAGRAM_START.test(trimmed) || (isDiagram && OTHER_DIAGRAM_START.test(trimmed))) return trimmed;
  if (isAsciiArt(text) || DRAWN_LINE.test(text)) return text;

  const lines = nonEmpty(trimmed.split('\n'));
  const items = nonEmpty(lines.map((line) => line.replace(BULLET, '')));
  const isList = lines.every((line) => BULLET.test(line));
  const steps = isDiagram ? stepsOf(items, isList) : evidentStepsOf(text, items, isList);
  if (steps.length < 2 || steps.length > MAX_STEPS) return text;
  return [
    'flowchart TD',
    // The diagram syntax has no backslash escapes.
    ...steps.map((step, index) => `  N${index}["${step.replaceAll('"', '#quot;')}"]`),
    ...steps.slice(1).map((_step, index) => `  N${index} --> N${index + 1}`),
  ].join('\n');
}

/** A text whose characters form lines and boxes, or the columns of a table. */
export function isAsciiArt(text: string): boolean {
  if (BOX_DRAWING.test(text)) return true;
  const lines = text.split('\n').filter((line) => line.trim() !== '');
  return lines.length >= 3 && lines.every((line) => line.includes('|'));
}

/** Whether a text that is meant as a diagram is already drawn with characters. */
export function isDrawnDiagram(text: string): boolean {
  const trimmed = text.trim();
  if (DIAGRAM_START.test(trimmed) || OTHER_DIAGRAM_START.test(trimmed)) return false;
  return isAsciiArt(text) || DRAWN_LINE.test(text);
}

function stepsOf(items: string[], isList: boolean): string[] {
  if (items.length < 2) return [];
  if (items.every((item) => ARROW.test(item))) {
    const steps = withoutRepeats(nonEmpty(items.flatMap((item) => item.split(ARROW))));
    if (steps.length >= 2) return steps;
  }
  if (!isList && !items.some((item) => ARROW.test(item) || CONNECTOR.test(item))) return [];
  const withoutConnectors = items.filter((item) => !CONNECTOR.test(item));
  return withoutConnectors.length >= 2 ? withoutConnectors : items;
}

/** The steps of a plain list, or of lines of which each is joined to the next by an arrow. */
function evidentStepsOf(text: string, items: string[], isList: boolean): string[] {
  if (items.length < 2 || COLUMNS.test(text)) return [];
  if (isList && !items.some((item) => WRITTEN_ARROW.test(item))) {
    const indentations = new Set(text.match(/^[^\S\n]*(?=\S)/gm));
    return indentations.size === 1 && !items.some((item) => KEY_WITH_VALUE.test(item)) ? items : [];
  }
  const lines = items.map((item) => item.split(WRITTEN_ARROW).map((piece) => piece.trim()));
  const isJoined = lines.every(([first], index) => {
    const before = lines[index - 1]?.at(-1);
    return index === 0 ? first !== '' : first === '' || before === '' || before === first;
  });
  return isJoined ? withoutRepeats(nonEmpty(lines.flat())) : [];
}

/** A line often begins with the step that ended the one before. */
const withoutRepeats = (steps: string[]) => steps.filter((step, index) => step !== steps[index - 1]);

const nonEmpty = (texts: string[]) => texts.map((text) => text.trim()).filter(Boolean);
