/*
 * Builds complete HTML documents for a message box and for a file dialog, as plain strings and
 * without state of its own. `messagePage` and `filePage` escape their texts into a body, choose
 * the script and gather the data it needs; `pageOf` joins these with the shared style. In the
 * browser the common script runs first, since the dialog's own script uses its `data`, `at` and
 * `post`. What the user does is posted as JSON to the page's own address, and the file dialog
 * continues from the answers.
 */
import path from 'node:path'
import type { MessageBox } from '../types'
import type { FileRequest } from './dialogFiles'
import type { DialogWords } from './dialogWords'

/** What a dialog has from the app: its language, and the look of its pages as CSS declarations. */
export interface Dress {
  /**
   * It may be written with an underscore, as in `de_AT`; the page's `lang` attribute gets `de-AT`.
   */
  readonly locale: string
  /**
   * These declarations stand after the built-in ones in a `:root` rule of the same weight, so they
   * win where both set a property.
   */
  readonly look: string
}

/** A message box as a page. It posts {type: 'button', index} or {type: 'cancel'}. */
export function messagePage(box: MessageBox, buttons: readonly string[], dress: Dress): string {
  // The index in `data-index` is what a click posts, so two buttons with the same label stay
  // distinct. Without a `defaultId` the first button is the default and takes the focus.
  const choices = buttons.map((label, index) => {
    const isDefault = index === (box.defaultId ?? 0)
    return `<button type="button" data-index="${index}"${isDefault ? ' class="main" autofocus' : ''}>${escapeHtml(label)}</button>`
  })
  const detail = box.detail ? `<p id="detail">${escapeHtml(box.detail)}</p>` : ''
  // The empty `end` element after the text lets the script notice when the reader has reached the
  // bottom. A text that must be read can take the focus, so it can also be scrolled with the
  // keyboard.
  const body = `<main role="alertdialog" aria-labelledby="message"${detail ? ' aria-describedby="detail"' : ''} class="message">
<div class="text" id="text"${box.mustBeRead ? ' tabindex="0"' : ''}><h1 id="message">${escapeHtml(box.message)}</h1>${detail}<div id="end"></div></div>
<footer>${choices.join('')}</footer></main>`
  // Without a `cancelId` the first button counts as cancel, which is the one that opens before the
  // text has been read to its end.
  const data = { mustBeRead: box.mustBeRead === true, cancel: box.cancelId ?? 0 }
  return pageOf({ dress, title: box.title || box.message, body, script: MESSAGE_SCRIPT, data })
}

/** A file dialog as a page. The requests that it posts are listed in `fileDialogHost.ts`. */
export function filePage(request: FileRequest, words: DialogWords, dress: Dress): string {
  const { kind, multiple, title, folder, name, filters } = request
  // This word labels the main button, and it also serves as the title when the request has none.
  const accept = kind === 'save' ? words.save : kind === 'directory' ? words.choose : words.open
  const text = (key: keyof DialogWords) => escapeHtml(words[key])
  // The value is the position in `filters`. The page posts just this number, so the side that
  // answers has to use the same list in the same order.
  const types = filters.map((filter, index) => `<option value="${index}">${escapeHtml(filter.name)}</option>`)
  // Some elements exist only for some requests: `name` when saving, `filter` when there are
  // filters, `new` for anything but opening files. The script checks for `filter` and `new` before
  // it attaches handlers, and touches `name` only when saving, so a change here has to be matched
  // there.
  const body = `<main role="dialog" aria-label="${escapeHtml(title || accept)}">
<form id="go" class="row"><button type="button" id="up" aria-label="${text('up')}" title="${text('up')}" class="icon"></button>
<input id="folder" aria-label="${text('folder')}" spellcheck="false"></form>
<select id="entries" size="12"${multiple ? ' multiple' : ''} aria-label="${text('content')}"></select>
<p id="note" role="status"></p>
<form id="accept">
${kind === 'save' ? `<label class="row">${text('name')} <input id="name" value="${escapeHtml(name)}" spellcheck="false"></label>` : ''}
<div class="row"><label><input type="checkbox" id="hidden"> ${text('hidden')}</label>
${types.length ? `<select id="filter" aria-label="${text('fileType')}">${types.join('')}</select>` : ''}</div>
<footer>${kind === 'file' ? '' : `<button type="button" id="new">${text('newFolder')}</button><span class="gap"></span>`}
<button type="button" id="cancel">${text('cancel')}</button><button class="main" id="ok">${escapeHtml(accept)}</button></footer></form>
<form id="create" class="row" hidden><input id="newName" aria-label="${text('newFolder')}" placeholder="${text('newFolder')}" spellcheck="false">
<button class="main">${text('create')}</button></form></main>`
  // The page can't work out the path separator by itself, so it is sent along. The words in here
  // are set through `textContent` later and therefore stay unescaped, unlike those in the body.
  const data = {
    kind,
    folder,
    separator: path.sep,
    accept,
    exists: words.exists,
    replace: words.replace,
    cut: words.cut,
  }
  return pageOf({ dress, title: title || accept, body, script: FILE_SCRIPT, data })
}

/**
 * `body` and `script` are inserted as they are, so the caller has to escape the texts in the body.
 * `title` is plain text and is escaped in `pageOf`; `data` must be something that JSON can
 * express.
 */
interface PageParts {
  readonly dress: Dress
  readonly title: string
  readonly body: string
  readonly script: string
  readonly data: unknown
}

function pageOf({ dress: { locale, look }, title, body, script, data }: PageParts): string {
  // Without any `<` the declarations can't end the style element early.
  const style = `${STYLE}:root { ${look.replaceAll('<', '')} }`
  return `<!doctype html>
<html lang="${escapeHtml(locale.replace('_', '-'))}"><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${style}</style></head>
<body>${body}<script type="application/json" id="data">${JSON.stringify(data).replaceAll('<', '\\u003c')}</script>
<script>${COMMON_SCRIPT}${script}</script></body></html>`
}

function escapeHtml(text: string): string {
  // The ampersand has to go first: otherwise `<` would become `&lt;` and then `&amp;lt;`. Single
  // quotes are left alone, so attributes filled with this text need double quotes.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')
}

/** An icon in the colour of the text around it. */
const icon = (...lines: string[]) => {
  const paths = lines.map((line) => `<path d='${line}'/>`).join('')
  // The drawing serves as a mask, where only its opacity counts. Black is therefore never seen;
  // the colour is the `currentColor` background behind the mask.
  const svg = `<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 24 24' fill='none' stroke='black' stroke-width='2' stroke-linecap='round' stroke-linejoin='round'>${paths}</svg>`
  // `encodeURIComponent` leaves single quotes as they are, which is why the SVG uses them and the
  // surrounding `url` has double ones.
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}")`
}

// The names are those of the pages' theme; the values hold until a page has told its own.
const STYLE = `
:root { color-scheme: light dark; --surface-app: light-dark(#fff, #1c1c1f); --surface-input: light-dark(#fff, #19191c);
  --surface-control-hover: light-dark(#f5f5f7, #2d2d32); --border-control: light-dark(#c6c6ce, #4d4d57);
  --text-primary: light-dark(#1c1c21, #ececef); --text-secondary: light-dark(#5b5b66, #adadb7);
  --text-on-accent: #fff; --accent: light-dark(#2d64c8, #3b6fd2); --accent-hover: light-dark(#2556b0, #4679dc);
  --focus-ring: light-dark(#2d64c8, #82abf8) }
* { box-sizing: border-box; font: inherit; color: inherit }
:root { font: 14px/1.45 system-ui, sans-serif }
body { margin: 0; background: var(--surface-app); color: var(--text-primary) }
main { display: flex; flex-direction: column; gap: 10px; height: 100vh; padding: 16px }
h1 { margin: 0; font-size: 1.08em; font-weight: 600; white-space: pre-wrap; overflow-wrap: anywhere }
p { margin: 6px 0 0; color: var(--text-secondary); white-space: pre-wrap; overflow-wrap: anywhere }
.text { flex: 1; overflow: auto }
#end { height: 1px }
footer, .row { display: flex; gap: 8px; align-items: center; flex-wrap: wrap }
footer { justify-content: flex-end }
#accept { display: flex; flex-direction: column; gap: 10px }
.row input:not([type=checkbox]) { flex: 1; min-width: 0 }
.row select { margin-left: auto }
.gap { flex: 1 }
label { display: inline-flex; align-items: center; gap: 8px }
button, input, select { min-height: 30px; border: 1px solid var(--border-control); border-radius: 6px; padding: 4px 12px }
input, select { background: var(--surface-input) }
input[type=checkbox] { min-height: 0; margin: 0; accent-color: var(--accent) }
button { background: transparent }
button:hover:enabled { background: var(--surface-control-hover) }
button:disabled, button[aria-disabled=true] { opacity: .5 }
button.main { background: var(--accent); border-color: var(--accent); color: var(--text-on-accent) }
button.main:hover:enabled { background: var(--accent-hover) }
:focus-visible { outline: 2px solid var(--focus-ring); outline-offset: 1px }
#entries { flex: 1; min-height: 0; padding: 4px; overflow: auto }
#entries option { display: flex; align-items: center; gap: 8px; padding: 4px 8px; border-radius: 6px }
.icon { padding: 6px 8px }
.icon::before, #entries option::before { content: '' / ''; display: block; flex: none; width: 16px; height: 16px; background: currentColor }
.icon::before { mask: ${icon('m5 12 7-7 7 7', 'M12 19V5')} center / contain }
#entries option::before { mask: ${icon('M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z')} center / contain }
#entries option.file::before { mask-image: ${icon('M15 2H6a2 2 0 0 0-2 2v16a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2V7Z', 'M14 2v4a2 2 0 0 0 2 2h4')} }
#note { margin: 0 }
#note:empty, [hidden] { display: none !important }
`

/**
 * `post` resolves to the parsed answer, so every request needs a JSON reply, even a cancel. Escape
 * cancels either dialog wherever the focus is. In these template strings a backslash or a dollar
 * sign with a brace is interpreted before the browser sees the text, so it would need escaping.
 */
const COMMON_SCRIPT = `
const data = JSON.parse(document.getElementById('data').textContent)
const at = (id) => document.getElementById(id)
const post = async (request) => {
  const body = JSON.stringify(request)
  const response = await fetch(location.href, { method: 'POST', headers: { 'content-type': 'application/json' }, body })
  return response.json()
}
addEventListener('keydown', (event) => { if (event.key === 'Escape') post({ type: 'cancel' }) })
`

/**
 * With `mustBeRead`, `begin` locks all buttons, and after 500 ms of being visible only the cancel
 * button opens. Once `end` scrolls into view, `begin` runs again, and 500 ms later all are open.
 * Hiding the page stops the timer and showing it starts the wait anew. Locked buttons are marked
 * with `aria-disabled` instead of `disabled`, so they still get clicks: before the end is reached,
 * such a click scrolls the text by 85% of its height. Without `mustBeRead` nothing is ever locked.
 */
const MESSAGE_SCRIPT = `
const buttons = [...document.querySelectorAll('button')]
// Nobody has read what stands there for less.
const READING_MS = 500
let hasEnded = !data.mustBeRead, timer
const lock = (isLocked) => { for (const button of buttons) button.ariaDisabled = String(isLocked(Number(button.dataset.index))) }
function begin() {
  clearTimeout(timer)
  lock(() => true)
  if (!document.hidden) timer = setTimeout(() => lock((index) => !hasEnded && index !== data.cancel), READING_MS)
}
for (const button of buttons) button.onclick = () => {
  if (button.ariaDisabled !== 'true') post({ type: 'button', index: Number(button.dataset.index) })
  else if (!hasEnded) at('text').scrollBy({ top: at('text').clientHeight * .85 })
}
if (data.mustBeRead) {
  begin()
  document.addEventListener('visibilitychange', begin)
  new IntersectionObserver((entries) => {
    if (hasEnded || !entries.at(-1).isIntersecting) return
    hasEnded = true
    begin()
  }, { root: at('text') }).observe(at('end'))
}
`

/**
 * `lists` numbers the requests for a folder: when an older answer arrives late it is dropped, and
 * its caller waits for the newest `listing` instead. Text typed into the folder field meanwhile is
 * kept. Choosing an existing file turns the main button into a replace button, and the next
 * attempt sends `replace: true`; a new listing, another name or another chosen file resets this
 * through `askAgain`. Accepting first waits for the running listing, then opens a folder that was
 * typed, and goes on only if the field matches the folder shown. With nothing selected, an empty
 * name is posted.
 */
const FILE_SCRIPT = `
const saves = data.kind === 'save'
let folder = data.folder, parent = null, replaces = false
const note = (text) => { at('note').textContent = text ?? '' }
const askAgain = () => { replaces = false; at('ok').textContent = data.accept; note() }
let lists = 0, listing
const list = (wanted) => (listing = load(wanted))
async function load(wanted) {
  const count = ++lists, typed = at('folder').value
  const answer = await post({ type: 'list', folder: wanted, hidden: at('hidden').checked, filter: Number(at('filter')?.value ?? 0) })
  if (count !== lists) return listing
  if (answer.error) return note(answer.error)
  askAgain()
  ;({ folder, parent } = answer)
  if (at('folder').value === typed) at('folder').value = folder
  at('up').disabled = parent === null
  at('entries').replaceChildren(...answer.entries.map((entry) => {
    const option = new Option(entry.name, entry.name)
    option.folder = entry.folder
    option.className = entry.folder ? 'folder' : 'file'
    return option
  }))
  if (answer.cut) note(data.cut)
}
const selected = () => at('entries').selectedOptions[0]
const join = (name) => folder + (folder.endsWith(data.separator) ? '' : data.separator) + name
async function choose(...names) {
  const answer = await post({ type: 'choose', folder, names, replace: replaces })
  if (answer.enter) return list(answer.enter)
  if (answer.exists) { replaces = true; at('ok').textContent = data.replace; return note(data.exists) }
  note(answer.error)
}
// Folders among several files only stand between them.
const chosenNames = () => {
  const chosen = [...at('entries').selectedOptions]
  const files = chosen.filter((entry) => !entry.folder)
  return (chosen.length > 1 && files.length ? files : chosen.slice(0, 1)).map((entry) => entry.value)
}
function enter() {
  const entry = selected()
  if (entry?.folder && at('entries').selectedOptions.length === 1) list(join(entry.value))
  else if (entry) choose(...chosenNames())
}
at('entries').ondblclick = enter
at('entries').onkeydown = (event) => {
  if (event.key === 'Enter') { event.preventDefault(); enter() }
  if (event.key === 'Backspace' && parent !== null) list(parent)
}
at('entries').onchange = () => { if (saves && !selected().folder) { at('name').value = selected().value; askAgain() } }
at('up').onclick = () => list(parent)
at('go').onsubmit = (event) => { event.preventDefault(); list(at('folder').value) }
at('hidden').onchange = () => list(folder)
if (at('filter')) at('filter').onchange = () => list(folder)
if (saves) at('name').oninput = askAgain
at('accept').onsubmit = async (event) => {
  event.preventDefault()
  await listing
  // A folder that was typed and not opened yet is the one that is meant.
  if (at('folder').value !== folder) await list(at('folder').value)
  if (at('folder').value === folder) choose(...(saves ? [at('name').value] : selected() ? chosenNames() : ['']))
}
at('cancel').onclick = () => post({ type: 'cancel' })
if (at('new')) at('new').onclick = () => { at('create').hidden = false; at('newName').focus() }
at('create').onsubmit = async (event) => {
  event.preventDefault()
  const answer = await post({ type: 'create', folder, name: at('newName').value })
  if (answer.error) return note(answer.error)
  at('create').hidden = true
  at('newName').value = ''
  list(answer.folder)
}
// At once: later it would be taken from whoever types a folder already.
;(saves ? at('name') : at('entries')).focus()
list(folder)
`
