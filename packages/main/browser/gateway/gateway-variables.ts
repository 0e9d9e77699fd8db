import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { BrowserAutomationGateway } from './automation-gateway.ts';
import { ENDPOINT_VARIABLE, TOKEN_VARIABLE } from './gateway-protocol.ts';

/**
 * Starts the gateway and gives the variables that the agent server hands to the browser's tool server. They stay out
 * of the host's own environment, which every program that the host opens for the user would inherit.
 */
export async function gatewayVariables(
  gateway: Pick<BrowserAutomationGateway, 'start'>,
  log: Logger,
): Promise<Record<string, string>> {
  delete process.env[ENDPOINT_VARIABLE];
  delete process.env[TOKEN_VARIABLE];
  try {
    const { endpoint, token } = await gateway.start();
    return { [ENDPOINT_VARIABLE]: endpoint, [TOKEN_VARIABLE]: token };
  } catch (cause) {
    log.error(`[HaldenService] Browser automation Gateway failed to start: ${messageOf(cause)}`);
    throw new Error(`内置浏览器自动化服务启动失败: ${messageOf(cause)}`, { cause });
  }
}
