import type { Attrs, DOMOutputSpec } from '@tiptap/pm/model'

// The editor draws its own elements, so these are the lines of the icons that the menu has: file, folder, bot,
// messages-square, message-square-text, globe, app-window and puzzle.
const FILE =
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5'
const FOLDER =
  'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z'
const AGENT =
  'M12 8V4H8M6 8h12a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2v-8a2 2 0 0 1 2-2zM2 14h2M20 14h2M15 13v2M9 13v2'
const SESSION =
  'M16 10a2 2 0 0 1-2 2H6.828a2 2 0 0 0-1.414.586l-2.202 2.202A.71.71 0 0 1 2 14.286V4a2 2 0 0 1 2-2h10a2 2 0 0 1 2 2zM20 9a2 2 0 0 1 2 2v10.286a.71.71 0 0 1-1.212.502l-2.202-2.202A2 2 0 0 0 17.172 19H10a2 2 0 0 1-2-2v-1'
const MESSAGE =
  'M22 17a2 2 0 0 1-2 2H6.828a2 2 0 0 0-1.414.586l-2.202 2.202A.71.71 0 0 1 2 21.286V5a2 2 0 0 1 2-2h16a2 2 0 0 1 2 2zM7 11h10M7 15h6M7 7h8'

const PAGE = 'M12 2a10 10 0 1 0 0 20 10 10 0 1 0 0-20a14.5 14.5 0 0 0 0 20 14.5 14.5 0 0 0 0-20M2 12h20'
const WINDOW = 'M4 4h16a2 2 0 0 1 2 2v12a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2zM10 4v4M2 8h20M6 4v4'
const PLUGIN =
  'M15.39 4.39a1 1 0 0 0 1.68-.474 2.5 2.5 0 1 1 3.014 3.015 1 1 0 0 0-.474 1.68l1.683 1.682a2.414 2.414 0 0 1 0 3.414L19.61 15.39a1 1 0 0 1-1.68-.474 2.5 2.5 0 1 0-3.014 3.015 1 1 0 0 1 .474 1.68l-1.683 1.682a2.414 2.414 0 0 1-3.414 0L8.61 19.61a1 1 0 0 0-1.68.474 2.5 2.5 0 1 1-3.014-3.015 1 1 0 0 0 .474-1.68l-1.683-1.682a2.414 2.414 0 0 1 0-3.414L4.39 8.61a1 1 0 0 1 1.68.474 2.5 2.5 0 1 0 3.014-3.015 1 1 0 0 1-.474-1.68l1.683-1.682a2.414 2.414 0 0 1 3.414 0z'

/**
 * ProseMirror reads what precedes the blank in a tag name as its namespace. Without it the browser
 * would make unknown HTML elements, and no icon would be drawn.
 */
const svg = 'http://www.w3.org/2000/svg'

/** What kind of thing a mention names. */
export function mentionSign({ kind, path }: Attrs): DOMOutputSpec {
  // Sessions and their messages share one kind, so only the link tells which sign fits.
  const session = String(path).includes('?message=') ? MESSAGE : SESSION
  const signs = { session, dir: FOLDER, agent: AGENT, 'browser-tab': PAGE, 'desktop-window': WINDOW, plugin: PLUGIN }
  // Files have no entry of their own: they get the default, as does any unknown kind.
  const d = signs[kind as keyof typeof signs] ?? FILE
  return [`${svg} svg`, { viewBox: '0 0 24 24', 'aria-hidden': 'true' }, [`${svg} path`, { d }]]
}
