// Runs in every foreign page, before its own scripts and among them. It hears of two things that the page asks the browser
// for and that the browser can't do here alone.

declare const askMarnu: ((text: string) => void) | undefined

const ask = typeof askMarnu === 'undefined' ? undefined : askMarnu
// The page finds no trace of it.
Reflect.deleteProperty(globalThis, 'askMarnu')

/** The function stays what it is for everybody who looks at it. */
function hear(owner: object | undefined, name: string, heard: (args: readonly unknown[]) => void) {
  const descriptor = owner && Object.getOwnPropertyDescriptor(owner, name)
  if (!owner || typeof descriptor?.value !== 'function') return
  const value = new Proxy(descriptor.value, {
    apply(target, self, args) {
      heard(args)
      return Reflect.apply(target, self, args)
    },
  })
  Object.defineProperty(owner, name, { ...descriptor, value })
}

if (ask) {
  const tell = ask
  hear(globalThis.Clipboard?.prototype, 'writeText', ([text]) => {
    tell(JSON.stringify({ type: 'copied', text: String(text), html: '' }))
  })
  for (const name of ['get', 'create']) {
    hear(globalThis.CredentialsContainer?.prototype, name, ([options]) => {
      const isPasskey = typeof options === 'object' && options !== null && 'publicKey' in options
      // What fills in forms by itself is no wish of the user's.
      const isQuiet = isPasskey && 'mediation' in options && options.mediation === 'conditional'
      if (isPasskey && !isQuiet) tell(JSON.stringify({ type: 'passkey' }))
    })
  }
}
