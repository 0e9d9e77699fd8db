// Starts the host program. It is small and plain, so that it can still speak when the program itself does not load.
const isDev = process.env.NODE_ENV === 'development';
const bundle = isDev ? 'build-dev/host.js' : 'build/host.js';
// A task may run "pkill node", which would end the host too. The name is not longer than the command line that it replaces,
// because the system would cut it off.
process.title = process.argv.slice(1).join(' ');
// The stacks of errors name the sources.
if (isDev) process.setSourceMapsEnabled(true);

try {
  await import(new URL(bundle, import.meta.url).href);
} catch (error) {
  console.error(`[entry] 加载 ${bundle} 失败: ${error instanceof Error ? error.message : error}`);
  console.error(`[entry] NODE_ENV=${process.env.NODE_ENV}, isDev=${isDev}`);
  // Any other error comes from the program itself and says what is wrong.
  const isIncomplete =
    error instanceof SyntaxError || (error instanceof Error && error.message.startsWith('Cannot find module'));
  if (isIncomplete) console.error('[entry] 构建可能尚未完成，或构建目录已损坏，请重新构建后再启动。');
  process.exit(1);
}
