/** Something about an invocation that ends it, or this try of it. */
export class MediaInvocationError extends Error {
  override readonly name: string = 'MediaInvocationError'
  readonly code: string
  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

/** The file behind an answer can't be had. */
export class MediaDownloadError extends MediaInvocationError {
  override readonly name = 'MediaDownloadError'
}

/** The message is for users and agents, the detail for the log. */
export class MediaModelCatalogError extends Error {
  override readonly name = 'MediaModelCatalogError'
  readonly detail: string
  constructor(message: string, detail: string) {
    super(message)
    this.detail = detail
  }
}

export class MediaGuideCompatibilityError extends Error {
  override readonly name = 'MediaGuideCompatibilityError'
  readonly code: 'CLIENT_UPGRADE_REQUIRED' | 'GUIDE_INVALID'
  readonly detail: string
  constructor(code: MediaGuideCompatibilityError['code'], message: string, detail: string) {
    super(message)
    this.code = code
    this.detail = detail
  }
}
