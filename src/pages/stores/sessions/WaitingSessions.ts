import { Store } from '../../ui/Store'

/** Names the sessions in which something waits for a line that is cut. */
export class WaitingSessions extends Store<ReadonlySet<string>> {
  constructor() {
    super(new Set())
  }

  protected mark(sessionId: string, isWaiting: boolean): void {
    const waiting = new Set(this.getSnapshot())
    if (waiting.has(sessionId) === isWaiting) return
    if (isWaiting) waiting.add(sessionId)
    else waiting.delete(sessionId)
    this.replace(waiting)
  }
}
