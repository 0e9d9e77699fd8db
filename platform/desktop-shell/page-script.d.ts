/** See page-script-plugin.ts. */
declare module '*?page-script' {
  // Importing this gives only source text; the module itself has not run.
  const script: string;
  export default script;
}
