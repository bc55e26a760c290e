/** A request asks for something that the upstream's protocol cannot say. The message is the path of the field. */
export class UnsupportedResponsesFeatureError extends Error {
  override readonly name = 'UnsupportedResponsesFeatureError'
}
