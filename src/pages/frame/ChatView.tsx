import { startTransition, useEffect, useState } from 'react'
import { Store } from '../ui/Store'

type Views = typeof import('../chat/views')

interface LoadedState {
  readonly views?: Views
  readonly failure?: unknown
}

/**
 * The frame is seen first and answers clicks at once; its views load right after it. From then on they appear without
 * any wait, so that nothing typed is lost on the way to another one.
 */
class LoadedViews extends Store<LoadedState> {
  constructor() {
    super({})
    void this.#load()
  }

  async #load(): Promise<void> {
    await firstPaint()
    this.replace(
      await import('../chat/views').then(
        (views) => ({ views }),
        (failure: unknown) => ({ failure }),
      ),
    )
  }
}

const loadedViews = new LoadedViews()

export function ChatView({ name }: { readonly name: keyof Views }) {
  const [{ views, failure }, setLoaded] = useState(loadedViews.getSnapshot)
  useEffect(() => {
    // The frame answers while the view is drawn.
    const update = () => startTransition(() => setLoaded(loadedViews.getSnapshot()))
    update()
    return loadedViews.subscribe(update)
  }, [])
  // The route's crash view offers to load the page anew.
  if (failure) throw failure
  const View = views?.[name]
  return View && <View />
}

/** A hidden window paints nothing, which must not keep its views back. */
function firstPaint(): Promise<void> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve))
    setTimeout(resolve, 100)
  })
}
