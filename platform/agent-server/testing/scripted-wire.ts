/*
 * Turns the steps of a scripted answer into the text of server-sent events, in the form of either
 * protocol. A wire serves a single answer and only builds strings; the provider writes them. It
 * calls `opening` first, then `say` for the steps in their order, and `closing` last. In between
 * the wire remembers the reason for finishing and the numbers of calls or blocks, so the order of
 * the steps shapes the output and a wire must not be shared between answers.
 */
import type { Protocol } from './scripted-requests.ts';

/** The steps of a scripted answer, for either protocol. */
export type Saying =
  | { text: string }
  | { reasoning: string }
  /** A text as `input` is sent as it stands, JSON or not. */
  | { call: string; input?: object | string; id?: string }
  | { error: string; type?: string }
  /** The answer ends at the model's output limit. */
  | { finish: 'length' };

/**
 * `say` may give an empty string, for a step that only changes what `closing` reports. After an
 * error the provider ends the response without calling `closing`.
 */
interface Wire {
  opening(): string;
  say(saying: Saying): string;
  closing(): string;
}

/**
 * Must not be blank: a thinking block that comes back in a later request is refused without a
 * signature.
 */
export const SCRIPTED_SIGNATURE = 'signature-of-the-reasoning';

/** Writes the events of one answer. Each reports 100 tokens of input, 40 of them from the cache, and 20 of output. */
export function wireOf(protocol: Protocol, answer: number): Wire {
  // The number of the answer goes into the generated ids, which keeps them apart across a
  // conversation, as `faultOf` demands.
  return protocol === 'openai' ? new ChunkWire(answer) : new BlockWire(answer);
}

class ChunkWire implements Wire {
  private calls = 0;
  private finish = 'stop';

  constructor(private readonly answer: number) {}

  opening(): string {
    return chunk({ role: 'assistant', content: '' });
  }

  say(saying: Saying): string {
    if ('text' in saying) return chunk({ content: saying.text });
    if ('reasoning' in saying) return chunk({ reasoning_content: saying.reasoning });
    if ('error' in saying) return data({ error: { message: saying.error, type: saying.type } });
    // The last such step wins: a call after `finish` would set the reason back to "tool_calls".
    this.finish = 'finish' in saying ? 'length' : 'tool_calls';
    if ('finish' in saying) return '';
    // The first call of answer 3 gets index 0 and the id "call_3_0". The index also advances when
    // the script gives its own id.
    const index = this.calls++;
    const id = saying.id ?? `call_${this.answer}_${index}`;
    const pieces = argumentPieces(saying.input).map((text) => ({ index, function: { arguments: text } }));
    const start = { index, id, type: 'function', function: { name: saying.call, arguments: '' } };
    // Only the first piece carries the id and the name; the others are matched to it by `index`.
    return [start, ...pieces].map((piece) => chunk({ tool_calls: [piece] })).join('');
  }

  closing(): string {
    const usage = { prompt_tokens: 100, completion_tokens: 20, prompt_tokens_details: { cached_tokens: 40 } };
    // The end mark is no JSON, so it does not go through `data`.
    return `${chunk({}, this.finish)}${data({ choices: [], usage })}data: [DONE]\n\n`;
  }
}

class BlockWire implements Wire {
  /**
   * `start` counts up before it writes, so the first block has index 0.
   */
  private index = -1;
  private open: string | undefined;
  private finish = 'end_turn';

  constructor(private readonly answer: number) {}

  opening(): string {
    // Here the cached tokens are counted apart, 60 + 40 = 100, while `ChunkWire` reports 100 with
    // the 40 included.
    const usage = { input_tokens: 60, cache_read_input_tokens: 40, output_tokens: 1 };
    return event('message_start', { message: { role: 'assistant', content: [], usage } }) + event('ping', {});
  }

  say(saying: Saying): string {
    if ('text' in saying) return this.within('text') + this.delta({ type: 'text_delta', text: saying.text });
    if ('reasoning' in saying) {
      return this.within('thinking') + this.delta({ type: 'thinking_delta', thinking: saying.reasoning });
    }
    if ('error' in saying) return event('error', { error: { type: saying.type, message: saying.error } });
    this.finish = 'finish' in saying ? 'max_tokens' : 'tool_use';
    if ('finish' in saying) return '';
    // `start` has not counted up yet, hence the + 1: after one text block in answer 2, the call is
    // block 1 with the id "toolu_2_1".
    const id = saying.id ?? `toolu_${this.answer}_${this.index + 1}`;
    // Must come before the pieces are built, since `delta` reads the index that it sets.
    const start = this.start({ type: 'tool_use', id, name: saying.call, input: {} });
    const pieces = argumentPieces(saying.input).map((text) =>
      this.delta({ type: 'input_json_delta', partial_json: text }),
    );
    return start + pieces.join('');
  }

  closing(): string {
    const end = event('message_delta', { delta: { stop_reason: this.finish }, usage: { output_tokens: 20 } });
    return this.stop() + end + event('message_stop', {});
  }

  /**
   * Texts in a row share one block; text, reasoning, text makes three, numbered 0 to 2.
   */
  private within(type: 'text' | 'thinking'): string {
    return this.open === type ? '' : this.start({ type, [type]: '' });
  }

  private start(block: { type: string; [field: string]: unknown }): string {
    // The old block is closed first, while `index` and `open` still describe it.
    const stop = this.stop();
    this.open = block.type;
    this.index += 1;
    return stop + event('content_block_start', { index: this.index, content_block: block });
  }

  private stop(): string {
    if (!this.open) return '';
    const signed =
      this.open === 'thinking' ? this.delta({ type: 'signature_delta', signature: SCRIPTED_SIGNATURE }) : '';
    return signed + event('content_block_stop', { index: this.index });
  }

  private delta(delta: object): string {
    return event('content_block_delta', { index: this.index, delta });
  }
}

/** Splits the arguments into two halves, because providers do not send them as a whole. */
function argumentPieces(input: object | string = {}): string[] {
  const text = typeof input === 'string' ? input : JSON.stringify(input);
  // With an odd length the second half is longer: {"a":1} has 7 characters and splits into 3 and
  // 4, so neither half is valid JSON.
  const half = Math.floor(text.length / 2);
  return [text.slice(0, half), text.slice(half)];
}

function chunk(delta: object, finish: string | null = null): string {
  return data({ object: 'chat.completion.chunk', choices: [{ index: 0, delta, finish_reason: finish }] });
}

function event(type: string, fields: object): string {
  return `event: ${type}\n${data({ type, ...fields })}`;
}

function data(value: object): string {
  // The blank line ends the event. JSON escapes line breaks within texts, so the value stays on
  // one line.
  return `data: ${JSON.stringify(value)}\n\n`;
}
