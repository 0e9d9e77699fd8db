import type { Context } from 'hono';
import type { z } from 'zod';

/** The envelope of every account, file and chat answer. Callers read success only from HTTP 200 with code 0. */
export interface Envelope {
  code: number;
  msg: string;
  data: unknown;
}

export function success(data: unknown = null): Envelope {
  return { code: 0, msg: 'success', data };
}

/** A refusal whose text the program shows to the user. Goes out with HTTP 200: an error status would lose the text. */
export class Refusal extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

/** The JSON body of a request, or a refusal that names the field that does not fit. */
export async function readBody<Schema extends z.ZodType>(c: Context, schema: Schema): Promise<z.output<Schema>> {
  return fitting(schema, await c.req.json().catch(() => undefined));
}

export function readQuery<Schema extends z.ZodType>(c: Context, schema: Schema): z.output<Schema> {
  return fitting(schema, c.req.query());
}

function fitting<Schema extends z.ZodType>(schema: Schema, input: unknown): z.output<Schema> {
  const result = schema.safeParse(input);
  if (result.success) return result.data;
  const field = result.error.issues[0]?.path.join('.');
  throw new Refusal(1000, field ? `请求参数有误：${field}` : '请求内容有误');
}

/** "2026-01-31 08:05:00" in local time, as the program shows it. */
export function localTime(time: number): string {
  const date = new Date(time);
  const two = (value: number) => String(value).padStart(2, '0');
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-');
  return `${day} ${[date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(':')}`;
}
