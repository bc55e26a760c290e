/** Nobody keeps the agent on the host any more: that was started anew, or somebody has ended the keeper. */
export class KeeperGoneError extends Error {
  override readonly name = 'KeeperGoneError'
}
