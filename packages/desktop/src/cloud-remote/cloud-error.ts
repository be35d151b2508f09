/** A failure of a cloud operation; its message is for the user. */
export class CloudRemoteError extends Error {
  override readonly name = "CloudRemoteError";
  readonly code: string;
  /** The HTTP status behind it, where there is one. */
  readonly status: number;

  constructor(code: string, message: string, status = 400) {
    super(message);
    this.code = code;
    this.status = status;
  }
}

export const invalidOperation = () => new CloudRemoteError("invalid", "云端操作参数无效");
export const engineUnavailable = () => new CloudRemoteError("unavailable", "本地引擎尚未就绪");
