/*
 * Gives a plug-in page its `marnu` object, whose members are requests to fixed paths. On the logic
 * path, and only where the host has put `tellHost` in place, the object also gets the abilities of
 * the logic link; the page then reports uncaught faults and imports the plug-in's logic. Every
 * other page gets the plain object, dragging of media, the look of the window and a click listener
 * for links to other sites.
 */
import {
  type FromGhostLogic,
  GHOST_GALLERY_PATH,
  GHOST_LIBRARY_PATH,
  GHOST_LINK_PATH,
  GHOST_LOGIC_FILE,
  GHOST_LOGIC_PATH,
  GHOST_VALUES_PATH,
} from '@marnu/maker-shared/ghosts/pageMessages'
import { createLogicLink } from './logicLink'
import { followLook } from './look'
import { letMediaOut } from './mediaDrag'

// Runs first in every page of a plug-in.

const scope = globalThis as { tellHost?: (text: string) => void; hearHost?: (text: string) => void; marnu?: object }
const { tellHost } = scope

async function request(path: string, init?: RequestInit): Promise<unknown> {
  // The body is parsed before the status is looked at, because a refusal carries its `message` and
  // `errorCode` there. A body that isn't JSON therefore rejects with the parser's error and has no
  // `code`.
  const answer = await fetch(path, init)
  const value = await answer.json()
  if (!answer.ok) throw Object.assign(new Error(value.message), { code: value.errorCode })
  return value
}

const marnu = {
  kv: {
    get: () => request(GHOST_VALUES_PATH),
    set: (values: object) => request(GHOST_VALUES_PATH, { method: 'PUT', body: JSON.stringify(values) }),
  },
  gallery: () => request(GHOST_GALLERY_PATH),
  /** Files and databases that the plug-in keeps. A refusal is an answer as well. */
  library: (wish: object) => request(GHOST_LIBRARY_PATH, { method: 'POST', body: JSON.stringify(wish) }),
}

if (tellHost && location.pathname === GHOST_LOGIC_PATH) {
  const tell = (message: FromGhostLogic) => tellHost(JSON.stringify(message))
  const link = createLogicLink(tell)
  scope.hearHost = link.hear
  scope.marnu = { ...marnu, ...link.abilities }
  const textOf = (error: unknown) => String((error instanceof Error && error.stack) || error).slice(0, 2000)
  addEventListener('error', ({ error, message }) => tell({ type: 'fault', text: textOf(error ?? message) }))
  addEventListener('unhandledrejection', ({ reason }) => tell({ type: 'fault', text: textOf(reason) }))
  // Comes after `hearHost`, `marnu` and both fault listeners, since the logic may use them as soon
  // as it loads.
  import(GHOST_LOGIC_FILE).then(
    () => tell({ type: 'ready' }),
    (error) => tell({ type: 'failed', reason: textOf(error) }),
  )
} else {
  scope.marnu = marnu
  letMediaOut()
  followLook()
  // The page can't leave its site. What it links to opens where the user reads other pages, once he agrees.
  addEventListener('click', (event) => {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement)
    if (!link || !/^https?:$/.test(link.protocol) || link.origin === location.origin || event.defaultPrevented) return
    event.preventDefault()
    location.href = `${GHOST_LINK_PATH}?url=${encodeURIComponent(link.href)}`
  })
}
