import { Store } from '../../stores/Store'
import { useStore } from '../../stores/useStore'

type Views = typeof import('../../chat/views')

/**
 * The frame is seen first and answers clicks at once; its views load right after it. From then on they appear without
 * any wait, so that nothing typed is lost on the way to another one.
 */
class LoadedViews extends Store<Views | undefined> {
  constructor() {
    super(undefined)
    void this.#load()
  }

  async #load(): Promise<void> {
    await firstPaint()
    this.replace(await import('../../chat/views'))
  }
}

const loadedViews = new LoadedViews()

export function ChatView({ name }: { readonly name: keyof Views }) {
  const View = useStore(loadedViews)?.[name]
  return View && <View />
}

/** A hidden window paints nothing, which must not keep its views back. */
function firstPaint(): Promise<void> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve))
    setTimeout(resolve, 100)
  })
}
