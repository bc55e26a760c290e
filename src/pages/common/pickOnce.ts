let isPicking = false

/** Asks the user in a dialog of the system. A second click means the one that is opening already, and answers nothing. */
export async function pickOnce<Picked>(ask: () => Promise<Picked>): Promise<Picked | { readonly path: null }> {
  if (isPicking) return { path: null }
  isPicking = true
  try {
    return await ask()
  } finally {
    isPicking = false
  }
}
