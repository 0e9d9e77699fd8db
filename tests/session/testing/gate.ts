/** A step in the scripted answer of a model. The answer waits there until the test opens the gate. */
export function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => (open = resolve));
  return { wait: () => opened, open };
}
