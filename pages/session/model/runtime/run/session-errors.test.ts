/*
 * Runs sample errors through classifySessionError and isTransientSessionError and compares the
 * outcomes. Both take the raw error and judge it separately, so a row can pair a timeout text with
 * no retry, as 'tool timed out' does. The expected texts are Chinese, so the table holds only
 * while the translations resolve to that language. The other tests fix what goes into the
 * description and when it is left out.
 */
import { isTransientSessionError } from '@velmor/shared/agent-server/passing-failure';
import { expect, it } from 'vitest';
import { classifySessionError } from './session-errors.ts';

/**
 * The text stops just before the port, so a row can append one whose digits contain a status code:
 * 42933 starts with 429 and 34017 contains 401. Both must give the network text and no code.
 */
const REFUSED = 'The connection to the provider failed: connect ECONNREFUSED 127.0.0.1:';

// Columns: error, friendly text, code, transient. The name is matched along with the message, so
// MessageAbortedError wins over 'timeout 503' and yields no code. For 'Incorrect API key' the code
// 401 picks the key row, which precedes the provider row that the name ProviderError would match.
it.each([
  [{ name: 'MessageAbortedError', data: { message: 'timeout 503' } }, '会话已取消', undefined, false],
  [{ data: { message: 'Service Unavailable', statusCode: 503 } }, '模型服务异常，请稍后重试', '503', true],
  [{ data: { message: 'Unknown parameter', statusCode: 400 } }, 'Unknown parameter', '400', false],
  [{ message: 'Request failed with status 429' }, '请求过于频繁，请稍后重试', '429', true],
  [{ data: { message: 'Invalid  API key', statusCode: 500 } }, 'API Key 无效或已过期，请检查配置', '500', false],
  [
    { name: 'ProviderError', data: { message: 'Incorrect API key', statusCode: 401 } },
    'API Key 无效或已过期，请检查配置',
    '401',
    false,
  ],
  [{ data: { responseBody: 'InsufficientBalance' } }, 'API 余额不足，请先充值', undefined, false],
  [{ message: 'The model x was not found' }, '模型不存在或无权访问，请检查模型配置', undefined, false],
  [{ message: 'maximum context reached' }, '上下文超长，请清理对话或新建会话', undefined, false],
  [
    { message: "Invalid 'tools': array too long. Expected an array with maximum length 128, but got 161 instead." },
    '工具数量超过模型的上限，请卸载暂时不用的 MCP 服务器或更换模型',
    undefined,
    false,
  ],
  [{ message: 'The provider returned empty output' }, '模型服务异常，请重试', undefined, false],
  [{ message: 'fetch failed' }, '网络连接异常，请检查网络', undefined, true],
  [
    { message: 'The project folder is missing: /mnt/data' },
    '找不到项目文件夹，请连接它所在的磁盘，或恢复文件夹的名称',
    undefined,
    false,
  ],
  [{ message: 'database or disk is full' }, '磁盘空间不足，无法保存数据。请清理磁盘后重试', undefined, false],
  [{ message: 'database disk image is malformed' }, '这部分数据已损坏，无法读取', undefined, false],
  [{ message: 'Proxy Authentication Required (407)' }, '网络代理要求登录，请检查系统代理的用户名和密码', '407', false],
  [{ message: 'tool timed out' }, '请求超时，请重试', undefined, false],
  [{ message: 'Order 15034' }, 'Order 15034', undefined, false],
  [{ message: `${REFUSED}42933` }, '网络连接异常，请检查网络', undefined, true],
  [{ message: `${REFUSED}34017` }, '网络连接异常，请检查网络', undefined, true],
  [{ message: 'Port 503 is taken' }, 'Port 503 is taken', undefined, false],
  [{ message: 'Timeout: the provider sent nothing for 300 s' }, '请求超时，请重试', undefined, true],
  [{ message: '500 tokens were left out' }, '500 tokens were left out', undefined, false],
  [{ message: 'The command ended with exit status 137' }, 'The command ended with exit status 137', undefined, false],
  [{ message: 'HTTP/1.1 503' }, '模型服务异常，请稍后重试', '503', true],
  [{ message: 'It said: 504 Gateway Time-out' }, '模型服务异常，请稍后重试', '504', true],
  [{ message: '429 {"type":"error"}' }, '请求过于频繁，请稍后重试', '429', true],
  [{ data: { message: 'Busy', responseBody: '<h1>502 Bad Gateway</h1>' } }, 'Busy', undefined, true],
  [{ data: { message: 'Too many', statusCode: 400, responseBody: 'Limit 500' } }, 'Too many', '400', false],
  [{ odd: true }, '{"odd":true}', undefined, false],
  [undefined, '发生错误', undefined, false],
])('classifies %j', (error, friendlyText, code, transient) => {
  const result = classifySessionError(error);
  expect([result.friendlyText, result.code, isTransientSessionError(error)]).toEqual([friendlyText, code, transient]);
});

it('describes an error with each of its texts once', () => {
  // 'One' stands in both places; the outer copy equals data.message and is dropped, which leaves
  // three lines.
  const data = { message: 'One', responseBody: 'Two', metadata: { url: 'http://model' } };
  expect(classifySessionError({ message: 'One', data }).description).toBe('One\nTwo\nURL: http://model');
});

it('shows the sentences of the agent server once, in the language of the pages', () => {
  // Each must equal its entry in TRANSLATED_SENTENCES to the letter, since the lookup compares
  // with ===.
  const sentences = [
    "The answer was cut off at the model's output limit",
    'The model declined to go on with this answer',
  ];
  for (const message of sentences) {
    const { friendlyText, description } = classifySessionError({ name: 'APIError', data: { message } });
    // No Latin letter may appear, so an untranslated sentence or a bare translation key fails
    // here.
    expect(friendlyText).toMatch(/^[^a-z]+$/i);
    expect(description).toBeUndefined();
  }
});
