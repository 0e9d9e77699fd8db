import type { TokenUsage } from '@velmor/shared/agent-server/message';
import type { ModelDefinition, ProviderDefinition } from '../../configuration/configuration-contract.ts';
import type { Image } from '../../store/session-records.ts';
import type { ModelTraits } from './model-traits.ts';

export interface ModelEndpoint {
  provider: ProviderDefinition;
  model: ModelDefinition;
  traits: ModelTraits;
}

/** A request to a model, in a form that is independent of the provider. */
export interface ModelRequest {
  system: string;
  tools: readonly ToolOffer[];
  messages: readonly ModelMessage[];
  temperature?: number;
}

export interface ToolOffer {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
}

export type ModelMessage = UserMessage | AssistantMessage;

export interface UserMessage {
  role: 'user';
  text: string;
  images: readonly Image[];
}

export interface AssistantMessage {
  role: 'assistant';
  text: string;
  /** Empty, like `echoes`, when another model wrote the message. */
  reasoning: string;
  echoes: readonly unknown[];
  calls: readonly AnsweredCall[];
}

/** A call never travels without its result: providers refuse a conversation in which one is missing. */
export interface AnsweredCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
  result: string;
  failed: boolean;
  images: readonly Image[];
}

/** Providers take text in the middle of a conversation only in the user's role, so the app's own text is tagged. */
export function appNote(text: string): string {
  return `<app-note>${text}</app-note>`;
}

export type AnswerPiece =
  | { type: 'text' | 'reasoning'; text: string }
  | { type: 'call'; name: string; id?: string }
  /** `call` counts the calls of the answer from 0. */
  | { type: 'arguments'; call: number; text: string }
  /** Signed reasoning and the like, which only the protocol that sent it understands. */
  | { type: 'echo'; value: unknown }
  | { type: 'usage'; tokens: TokenUsage };

/** Why the model stopped. */
export type Finish = 'done' | 'length' | 'refused';

/** How one family of providers is spoken to. */
export interface ModelProtocol {
  /** Below the provider's base address. */
  path: string;
  headers(apiKey: string | undefined): Record<string, string>;
  body(model: ModelDefinition, request: ModelRequest): object;
  reader(emit: (piece: AnswerPiece) => void): AnswerReader;
}

/** Reads the events of one answer. */
export interface AnswerReader {
  /** Set once the provider has said that the answer is whole. */
  readonly finish: Finish | undefined;
  /** Set once nothing more will come. */
  readonly ended: boolean;
  /** @throws when the event reports an error or is none of this protocol */
  read(data: string): void;
}
