/** Why a plug-in doesn't get what it wants of a session, in words for its author or its user. */
export class PluginTaskError extends Error {
  override readonly name = 'PluginTaskError'
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message)
  }
}
