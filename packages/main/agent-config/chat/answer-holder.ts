import type { AnswerStep, ChatItem, ChatPart } from '@velmor/shared/actions/cloud-chat';
import { endsInCode } from '@velmor/shared/code-blocks';
import { fieldsOf } from '@velmor/shared/is-record';
import type { SearchResult } from '@velmor/shared/search-result';
import { firstText } from '../../core/base/json-texts.ts';

/** One event of a streamed answer, as the cloud sends it. */
export interface AskEvent {
  type?: unknown;
  message?: unknown;
  extra?: unknown;
  /** Present only in the event that marks the end of a stream. */
  choices?: unknown;
}

/** The answer that is being built for one question. */
export interface ParsedAnswer extends ChatPart {
  content: string;
  answerExtendList: AnswerStep[];
}

/** "<a:b>…</c:d>": internal notes of the service, which may stand inside the text of one event. In code, it is XML. */
const TAGGED_SPAN = /<[\w-]+:[\w-]+>[\s\S]*?<\/[\w-]+:[\w-]+>/g;

const RESULT_FIELDS: Record<string, keyof SearchResult> = {
  name: 'name',
  url: 'url',
  display_url: 'display_url',
  snippet: 'snippet',
  sitename: 'siteName',
  siteicon: 'siteIcon',
};

/** Collects the events of one attempt to answer a question. */
export class AnswerHolder {
  /**
   * Empty at first, like the steps in the answer. The question may have those of an earlier attempt, for example from
   * before the program was closed.
   */
  readonly searchList: SearchResult[] = [];
  readonly outline: string;
  readonly answer: ParsedAnswer;

  constructor(question: Partial<ChatItem>) {
    this.outline = question.generalOutline ?? '';
    const content = question.answer ?? '';
    this.answer = {
      type: 'text',
      answerExtendList: [],
      content,
      name: '',
      params: {},
      partial: content.trim() === '',
    };
  }

  /** Adds an event to the answer. Returns the same object each time. */
  parseAgentAnswer({ type, message, extra }: AskEvent): ParsedAnswer {
    const text = firstText(message);
    if (type === 'agent') this.answer.answerType = 'agent';
    else if (type === 'thinking') this.answer.answerExtendList.push({ type, message: text });
    else if (type === 'tool') this.takeToolResult(fieldsOf(extra), text);
    else if (type === 'stream') this.answer.content += this.withoutNotes(text);
    return this.answer;
  }

  private withoutNotes(text: string): string {
    return text.replace(TAGGED_SPAN, (span, start: number) =>
      endsInCode(this.answer.content + text.slice(0, start)) ? span : '',
    );
  }

  private takeToolResult(extra: Record<string, unknown>, message: string): void {
    const { name } = extra;
    if (name === 'search_result') {
      const result = readSearchResult(firstText(extra.search_result));
      if (result) this.searchList.push(result);
    }
    const url = firstText(extra.imageUrl);
    if (name === 'generate_image_result' && url) {
      const caption = firstText(extra.message, message, '图片已生成');
      this.answer.answerExtendList.push({ type: 'image', name, message: caption, url });
    }
  }
}

/** Reads a search result of one "key: value" a line. Null for an empty text. */
function readSearchResult(text: string): SearchResult | null {
  if (text === '') return null;
  const result: Record<string, unknown> = {};
  for (const line of text.split('\n').map((each) => each.trim())) {
    const colon = line.indexOf(':');
    if (colon < 1) continue;
    const key = line.slice(0, colon).trim().toLowerCase();
    const value = line.slice(colon + 1).trim();
    const field = RESULT_FIELDS[key];
    if (field) result[field] = value;
    else if (key === 'id' && /^[+-]?\d/.test(value)) result.id = Number.parseInt(value, 10);
  }
  return result;
}
