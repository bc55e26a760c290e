export interface CloseQuestionOptions<Behavior> {
  /** The stored answer, or null while the user has given none. */
  readonly readBehavior: () => Behavior | null
  /** Asks in a page. It may be that no page is left to hear it. */
  readonly showRendererPrompt: () => void
  readonly showNativePrompt: () => Promise<Behavior>
  readonly persistBehavior: (behavior: Behavior) => void
  readonly applyBehavior: (behavior: Behavior) => void
  /** Runs the function after a while; the answer cancels it. */
  readonly schedule: (run: () => void) => () => void
  readonly onError: (error: unknown) => void
}

/** Asks once what closing means: in a page, and with a message box when no page has shown the question in time. */
export function createCloseBehaviorPromptFallbackController<Behavior>(options: CloseQuestionOptions<Behavior>) {
  let cancelFallback: (() => void) | undefined
  let isAsking = false
  let isDisposed = false

  async function runFallback(): Promise<void> {
    cancelFallback = undefined
    if (options.readBehavior() !== null) return
    isAsking = true
    try {
      const answer = await options.showNativePrompt()
      // What a page stored while the box was open wins.
      if (isDisposed || options.readBehavior() !== null) return
      options.persistBehavior(answer)
      options.applyBehavior(answer)
    } catch (error) {
      if (!isDisposed) options.onError(error)
    } finally {
      isAsking = false
    }
  }

  function acknowledge(): void {
    cancelFallback?.()
    cancelFallback = undefined
  }

  return {
    request(): void {
      if (isDisposed || isAsking || options.readBehavior() !== null) return
      options.showRendererPrompt()
      cancelFallback ??= options.schedule(() => void runFallback())
    },
    /** A page shows the question. */
    acknowledge,
    dispose(): void {
      isDisposed = true
      acknowledge()
    },
  }
}
