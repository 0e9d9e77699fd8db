/**
 * Every reason for which the host refuses a request and the pages have a sentence of their own, with the values that the
 * sentence names. The sentences are in the catalogues under "refusals"; a reason without one does not compile.
 */
export interface RefusalValues {
  /** The project has as many web pages open as it can. */
  tooManyTabs: undefined;
  /** A local file that the user has entered in the browser's address field. */
  localFileMissing: { path: string };
  localFileIsNoFile: { path: string };
  /** The workspace is no longer shared, but would be again after a restart. */
  sharingStopNotStored: undefined;

  /** Questions before a digital employee begins: a repeated request with the same reason says yes. */
  projectPrograms: { programs: string };
  unpushedCommits: { branch: string; total: string; commits: string };

  /** An entry of an MCP server that the user adds or changes. */
  mcpName: undefined;
  mcpNameReserved: { name: string };
  mcpNotAnObject: undefined;
  mcpTexts: { field: string };
  mcpTypeMissing: undefined;
  mcpTypeUnknown: { type: string };
  mcpCommandMissing: undefined;
  mcpCommandNoList: undefined;
  mcpCommandEmpty: undefined;
  mcpCommandInvalid: undefined;
  mcpCommandOfRemote: undefined;
  mcpUrlMissing: undefined;
  mcpUrlNoText: undefined;
  mcpUrlEmpty: undefined;
  mcpUrlProtocol: undefined;
  mcpUrlInvalid: undefined;
  mcpUrlAccount: undefined;
  mcpUrlUnprotected: undefined;
  mcpUrlCredential: undefined;
  mcpUrlOfLocal: undefined;
  mcpHeaderCredential: { header: string };
  mcpEnabled: undefined;
  mcpTimeout: undefined;
  mcpEnvironment: undefined;
  mcpHeaders: undefined;
  mcpOauth: undefined;

  /** The credentials that an entry refers to. */
  mcpBusy: undefined;
  mcpInputsNotRead: undefined;
  mcpInputsNotSaved: undefined;
  mcpInputsNotCleared: undefined;
  mcpInputsNotApplied: undefined;
  mcpInputsNeedServer: undefined;
}

export type RefusalReason = {
  [Key in keyof RefusalValues]: { key: Key } & (RefusalValues[Key] extends undefined
    ? { values?: undefined }
    : { values: RefusalValues[Key] });
}[keyof RefusalValues];
