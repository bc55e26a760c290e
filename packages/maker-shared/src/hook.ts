/**
 * A place where a later subsystem supplies something to an earlier one. The earlier one declares the hook with a
 * fallback and works without anybody setting it.
 */
export interface Hook<F extends (...args: never[]) => unknown> {
  /**
   * Supplies the function; the answer takes it away again. A hook holds one: where several have something to do, the
   * place that connects them sets one function that calls them in order. A second `set` throws.
   */
  set(supplied: F): () => void
  readonly call: F
}

export function createHook<F extends (...args: never[]) => unknown>(fallback: F): Hook<F> {
  let current = fallback
  const call = ((...args: Parameters<F>) => current(...args)) as F
  return {
    call,
    set(supplied) {
      if (current !== fallback) throw new Error('the hook is set already')
      current = supplied
      return () => {
        if (current === supplied) current = fallback
      }
    },
  }
}
