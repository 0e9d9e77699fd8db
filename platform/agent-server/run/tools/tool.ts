import type { ToolMetadata } from '@velmor/shared/agent-server/message';
import * as z from 'zod';
import type { Image } from '../../store/session-records.ts';
import type { RunScope } from '../run-scope.ts';
import type { ToolCall } from './tool-call.ts';

/** The longest output that a model and a part get. */
export const MAX_OUTPUT_BYTES = 32 * 1024;

export interface Tool {
  /** The name in the parts of messages; see `nameForModel`. */
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  /** The key in the permission rules. Where they deny all of it, the tool is not offered. */
  permission?: string;
  /** Another key whose rules hold for the tool too, unless the user has rules for its own. */
  judgedLike?: string;
  /** Calls of such tools that stand side by side run at the same time. All others run one after the other. */
  concurrent?: true;
  /** The pages parse its output, so it is never cut. */
  wholeOutput?: boolean;
  /** MCP servers may have come or gone after a call. */
  changesServers?: true;
  isOffered?(scope: RunScope): boolean;
  /**
   * Runs the tool. It must ask for its permission itself, end soon after an abort, and reject with a message for the
   * model.
   */
  run(input: Record<string, unknown>, scope: RunScope, call: ToolCall): Promise<ToolResult>;
}

export interface ToolResult {
  output: string;
  images?: readonly Image[];
  metadata?: ToolMetadata;
}

interface ToolDefinition<Shape extends z.ZodObject> extends Omit<Tool, 'inputSchema' | 'run'> {
  input: Shape;
  run(input: z.output<Shape>, scope: RunScope, call: ToolCall): Promise<ToolResult>;
}

/** One schema describes the parameters to the model and checks them. */
export function defineTool<Shape extends z.ZodObject>({ input: shape, run, ...tool }: ToolDefinition<Shape>): Tool {
  const { $schema: _, ...inputSchema } = z.toJSONSchema(shape, { io: 'input' });
  return {
    ...tool,
    inputSchema,
    run: async (given, scope, call) => {
      // Many models send null for what they mean to leave out.
      const input = shape.safeParse(Object.fromEntries(Object.entries(given).filter(([, value]) => value !== null)));
      if (!input.success) throw new Error(`The input is not valid:\n${z.prettifyError(input.error)}`);
      return run(input.data, scope, call);
    },
  };
}
