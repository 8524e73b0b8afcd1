/** A request made with the person's login. */
export interface OnshapeRequest {
  method: string;
  /** With its query; begins with "/api/". */
  path: string;
  headers: Record<string, string>;
  body?: Uint8Array;
  /** Only loaded ahead of time, so it goes last. */
  background: boolean;
}

export interface OnshapeAnswer {
  status: number;
  contentType: string;
  /** Only those that tell how much may be asked, and when again. */
  headers: Record<string, string>;
  body: Uint8Array;
  /** Where the answer came from, after redirects. */
  url: string;
}

export type AskOnshape = (request: OnshapeRequest) => Promise<OnshapeAnswer>;
