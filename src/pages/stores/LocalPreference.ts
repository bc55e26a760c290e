import { Store } from '../ui/Store'

/**
 * One preference in the page's local storage, by default the same in every window. A value equal to its default is stored by
 * removing the key.
 */
export class LocalPreference<Value> extends Store<Value> {
  readonly #key: string
  readonly #parse: (stored: unknown) => Value

  /** `parse` makes a sound value of anything, and the default of undefined. */
  constructor(key: string, parse: (stored: unknown) => Value, { followOtherWindows = true } = {}) {
    super(parse(read(key)))
    this.#key = key
    this.#parse = parse
    if (!followOtherWindows) return
    // Preferences live as long as the page, and so does this listener.
    window.addEventListener('storage', (event) => {
      if (event.key === key || event.key === null) this.replace(parse(read(key)))
    })
  }

  readonly set = (value: Value): void => {
    const text = JSON.stringify(value)
    try {
      if (text === JSON.stringify(this.#parse(undefined))) localStorage.removeItem(this.#key)
      else localStorage.setItem(this.#key, text)
    } catch {
      // A full storage costs the preference its next start, not its effect now.
    }
    this.replace(value)
  }
}

function read(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null') ?? undefined
  } catch {
    return undefined
  }
}
