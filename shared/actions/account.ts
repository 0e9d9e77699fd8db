import type { ActionResult } from '../action-message.ts';
import type { PlainRequest, Request } from './action.ts';

/**
 * The answer of a cloud service. If the service cannot be reached, it has the code -1 and no message, which the caller
 * must add.
 */
export interface CloudResult<Data = unknown> extends ActionResult<Data> {
  /** Set only for a failure, and only if the service has answered. */
  httpStatus?: number;
}

export interface CurrentUser {
  phone: string;
  username: string;
  /** The session token. */
  token: string;
  /** The address of a picture, or "". */
  avatar: string;
}

export interface LoginReply {
  phone?: string;
  username?: string;
  avatar?: string;
  session_id?: string;
}

/** A model of the cloud chat, with all other fields that the service sends. */
export interface ChatModel {
  model: string;
  [key: string]: unknown;
}

export interface ImageFile {
  filePath: string;
  fileSize: number;
  /** Without a dot. */
  fileExtension: string;
  originalName: string;
}

/** A request that is sent to the cloud unchanged, and whose answer is returned unchanged. */
type CloudRequest<Params, Data = unknown> = PlainRequest<Params, CloudResult<Data>>;
export interface SignInState {
  userInfo: CurrentUser | null;
  isVisitor: boolean;
  /** The cloud has ended the session, and nobody has signed in since. */
  sessionExpired?: true;
}

type Fields = Record<string, unknown>;

export interface AccountActions {
  getVerifyCode: CloudRequest<{ phone: string }>;
  verifyCode: CloudRequest<{ phone: string; code: string }, LoginReply>;
  getUserInfo: Request<undefined, SignInState>;
  editUserInfo: CloudRequest<{ username?: string; avatar?: string }, { username?: string; avatar?: string }>;
  /** Lets the user choose a picture. Without a choice there is no data. */
  uploadAvatar: CloudRequest<undefined, { avatar_url: string }>;
  logout: Request;
  /** Ends the session even if the agent is working. */
  'logout:force': Request;
  'logout:check-running': Request<undefined, { running: boolean }>;

  getModelList: CloudRequest<undefined, ChatModel[]>;
  openBrowser: Request<{ url: string }, unknown>;
  fetchFileMeta: CloudRequest<{ key: string }>;
  cfileDownload: CloudRequest<
    { fileKey: string; originalName: string; [key: string]: unknown },
    { filePath: string; [key: string]: unknown }
  >;
  clipboardUpload: Request<undefined, ImageFile>;
  /**
   * Answers `needsCopy` when the file's bytes are wanted. They can come in several calls: all but the first name the copy
   * in `appendTo`.
   */
  writePastedFile: Request<
    { filename: string; workspacePath: string; sourcePath?: string; buffer?: Uint8Array; appendTo?: string },
    { filePath: string; isTemp: boolean } | { needsCopy: true }
  >;
  deletePastedFile: Request<{ filePath: string }>;

  /** The cloud keys of the account; the keys of model providers are another matter. */
  getApiKeyList: CloudRequest<Fields | undefined>;
  createApiKey: CloudRequest<Fields>;
  deleteApiKey: CloudRequest<Fields>;
  updateApiKey: CloudRequest<Fields>;

  /** Sent by the host to itself after a login. The login waits for the answer. */
  'user:loggedIn': PlainRequest<{ userInfo: CurrentUser }, unknown>;
}

type Nothing = Record<string, never>;

export interface AccountMessages {
  'auth:loggedOut': Nothing;
  'auth:sessionExpired': Nothing;
  chatModelListUpdated: { modelList: ChatModel[] };
}
