import type { Context } from 'hono';
import type { z } from 'zod';
import { Refusal } from './envelope.ts';
import { arrivalOf } from './listener.ts';

export interface Upload {
  name: string;
  content: Uint8Array;
}

/** The parsed body; nothing when it is no JSON. */
export function jsonOf(c: Context): unknown {
  return parsedJson(arrivalOf(c).body.toString());
}

export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The JSON body of a request, or a refusal that names the field that does not fit. */
export function readBody<Schema extends z.ZodType>(c: Context, schema: Schema): z.output<Schema> {
  return fitting(schema, jsonOf(c));
}

export function readQuery<Schema extends z.ZodType>(c: Context, schema: Schema): z.output<Schema> {
  return fitting(schema, c.req.query());
}

/** The field "file" of a multipart body. */
export async function readUpload(c: Context): Promise<Upload> {
  const multipart = new Response(arrivalOf(c).body, {
    headers: { 'Content-Type': c.req.header('Content-Type') ?? '' },
  });
  const file = (await multipart.formData().catch(() => undefined))?.get('file');
  if (!file || typeof file === 'string') throw new Refusal(1000, '没有收到文件');
  return { name: file.name, content: new Uint8Array(await file.arrayBuffer()) };
}

/** The token of the header "Authorization"; empty without one. */
export function bearer(c: Context): string {
  return /^Bearer (.+)$/i.exec(c.req.header('Authorization') ?? '')?.[1] ?? '';
}

function fitting<Schema extends z.ZodType>(schema: Schema, input: unknown): z.output<Schema> {
  const result = schema.safeParse(input);
  if (result.success) return result.data;
  const field = result.error.issues[0]?.path.join('.');
  throw new Refusal(1000, field ? `请求参数有误：${field}` : '请求内容有误');
}
