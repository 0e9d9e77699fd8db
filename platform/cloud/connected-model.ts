import type { ChatRequest } from './chat-completion.ts';
import type { CatalogueModel } from './model-catalogue.ts';

const LIST_LIMIT_MS = 5000;
const LIST_LIFETIME_MS = 60_000;
const UNKNOWN_CONTEXT = 131_072;
/** Stands before names without a maker, because the catalogue's ids need one. */
const LOCAL_MAKER = 'local/';

export interface ModelServerSettings {
  /** Up to and with "/v1". */
  url: string;
  key?: string;
  /** The model that answers when the asked one is not there; the server's first one when not set. */
  model?: string;
}

interface ServedModel {
  id: string;
  [field: string]: unknown;
}

/** A real model server of the chat-completions format that answers in place of the built-in model. */
export class ConnectedModel {
  private served: { at: number; models: Promise<ServedModel[]> } | undefined;

  constructor(
    private readonly settings: ModelServerSettings,
    private readonly now: () => number = Date.now,
  ) {}

  async catalogue(): Promise<CatalogueModel[]> {
    const served = await this.models();
    const standard = this.standardModel(served);
    return served.map((model) => ({
      id: model.id.includes('/') ? model.id : LOCAL_MAKER + model.id,
      name: typeof model.name === 'string' ? model.name : model.id,
      context_length: typeof model.context_length === 'number' ? model.context_length : UNKNOWN_CONTEXT,
      // Servers on one's own machine rarely say what they accept; a picture they cannot read gets their own answer.
      input_modalities: isTexts(model.input_modalities) ? model.input_modalities : ['text', 'image'],
      output_modalities: isTexts(model.output_modalities) ? model.output_modalities : ['text'],
      is_recommended: model.id === standard,
      is_stream: model.is_stream !== false,
    }));
  }

  /** The server's answer as it comes, its errors included. Rejects when the server cannot be reached. */
  async complete(request: ChatRequest, signal: AbortSignal): Promise<Response> {
    const served = await this.models().catch(() => []);
    const asked = request.model.startsWith(LOCAL_MAKER) ? request.model.slice(LOCAL_MAKER.length) : request.model;
    const model = served.some(({ id }) => id === asked) ? asked : (this.standardModel(served) ?? asked);
    const answer = await fetch(`${this.settings.url}/chat/completions`, {
      method: 'POST',
      headers: { ...this.credentials(), 'Content-Type': 'application/json' },
      body: JSON.stringify({ ...request, model }),
      signal,
    });
    const type = answer.headers.get('Content-Type') ?? 'application/json';
    return new Response(answer.body, { status: answer.status, headers: { 'Content-Type': type } });
  }

  private standardModel(served: ServedModel[]): string | undefined {
    return this.settings.model ?? served[0]?.id;
  }

  private models(): Promise<ServedModel[]> {
    if (this.served && this.now() - this.served.at < LIST_LIFETIME_MS) return this.served.models;
    const models = this.fetchModels();
    const served = { at: this.now(), models };
    this.served = served;
    models.catch(() => {
      if (this.served === served) this.served = undefined;
    });
    return models;
  }

  private async fetchModels(): Promise<ServedModel[]> {
    const signal = AbortSignal.timeout(LIST_LIMIT_MS);
    const answer = await fetch(`${this.settings.url}/models`, { headers: this.credentials(), signal });
    if (!answer.ok) throw new Error(`The model server answers its list of models with HTTP ${answer.status}.`);
    const body: unknown = await answer.json();
    const data = typeof body === 'object' && body !== null && 'data' in body ? body.data : undefined;
    if (!Array.isArray(data)) throw new Error('The model server answers no list of models.');
    return data.filter((model): model is ServedModel => typeof model?.id === 'string');
  }

  private credentials(): Record<string, string> {
    return this.settings.key ? { Authorization: `Bearer ${this.settings.key}` } : {};
  }
}

function isTexts(value: unknown): value is string[] {
  return Array.isArray(value) && value.length > 0 && value.every((entry) => typeof entry === 'string');
}
