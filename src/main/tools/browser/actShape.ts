/*
 * Describes the arguments of page actions as Zod shapes, together with the prose that explains
 * them to an agent. One flat step holds the fields of all its kinds side by side, with only kind
 * required, so the shapes check types and sizes but not which fields a kind needs. The full shape
 * widens the step by kinds that can't stand inside a batch. index.ts registers shape and text for
 * browser_act and reuses fields of target for reading and screenshots.
 */
import * as z from 'zod'

const text = (longest: number) => z.string().max(longest).optional()
const number = z.number().optional()
/**
 * Shared by several fields. A describe returns a new schema, so each field can carry its own words
 * without changing this one.
 */
const yes = z.boolean().optional()

const query = z
  .object({
    ...{ css: text(1000), role: text(50), name: text(500), text: text(500) },
    ...{ label: text(500), placeholder: text(500), testId: text(200) },
    exact: yes,
    index: z.number().int().min(0).optional(),
  })
  .optional()
  .describe('Finds the thing without a ref: all that is named here holds for it.')

export const target = {
  ref: text(100).describe('As browser_read names it.'),
  selector: text(2000).describe('CSS, in place of ref.'),
  query,
  frame: text(2000).describe('CSS of the frame that selector and query look in. A ref needs none.'),
}

/**
 * Literal types are kept for z.enum. A kind added here is open both to single actions and to the
 * steps of a batch.
 */
const STEPS = [
  ...(['click', 'type', 'select', 'press', 'hover', 'drag', 'scrollIntoView', 'clickCoords'] as const),
  ...(['upload', 'wait', 'evaluate'] as const),
] as const

const step = {
  kind: z.enum(STEPS),
  ...target,
  text: text(100_000).describe('type: takes the place of what stands in the field. wait: is to be seen.'),
  submit: yes.describe('type: presses Enter afterwards.'),
  slowly: yes.describe('type: letter by letter, for fields that watch each key.'),
  values: z.array(z.string().max(1000)).max(100).optional().describe('select: the options, by value or text.'),
  key: text(100).describe('press: such as Enter, ArrowDown or Control+A.'),
  ...{ button: z.enum(['left', 'right', 'middle']).optional(), doubleClick: yes },
  modifiers: z.array(z.string().max(20)).max(5).optional().describe('click: Alt, Control, Meta, Shift.'),
  ...{ startRef: text(100), endRef: text(100) },
  paths: z
    .array(z.string().max(4000))
    .max(100)
    .optional()
    .describe('upload and fileChooser: files of the working directory.'),
  fn: text(100_000).describe(
    'evaluate: a JavaScript function or expression. With a ref, the function gets the element.',
  ),
  ...{ x: number, y: number, timeMs: number },
  textGone: text(10_000).describe('wait: is no longer to be seen.'),
  url: text(8000).describe('wait: the address, or a part of it.'),
  loadState: z.enum(['domcontentloaded', 'load']).optional(),
  timeoutMs: number,
}

/**
 * The step is spread first, so that the longer list of kinds below replaces its own. The entries
 * of actions use the plain step, so the schema refuses a batch, dialog, download or fileChooser
 * inside a batch.
 */
export const actShape = {
  ...step,
  kind: z.enum([...STEPS, 'batch', 'dialog', 'download', 'fileChooser']),
  actions: z
    .array(z.object(step))
    .max(100)
    .optional()
    .describe('batch: one after the other. It ends with the first that fails.'),
  stopOnError: yes,
  accept: yes.describe('dialog: OK or Cancel.'),
  promptText: text(32_000).describe('dialog: what a prompt asks for.'),
  dialogId: text(50),
  path: text(4000).describe('download: where the file goes in the working directory.'),
}

/**
 * Joined by spaces into one description. It names fields and kinds in plain text, so a renamed
 * field has to be changed here by hand.
 */
export const ACT_TEXT = [
  'Does something on a page. Read the page first for the refs, and again to see what came of it.',
  'click, type (text, submit), select (values), press (key), hover, drag (startRef, endRef), scrollIntoView, clickCoords (x, y);',
  'upload (ref, paths) fills a file field; fileChooser (paths) answers the next choice of files that the page opens by itself; download (ref, path) clicks and saves the file that comes;',
  'wait (text, textGone, selector, url, loadState or timeMs); evaluate (fn) runs a script;',
  'batch (actions) does several at once: take it for forms. Check boxes and radio buttons are clicked.',
  'If the answer says blockedByDialog, the page asks something: answer with dialog (accept, promptText). Before it opens, dialog answers the next one.',
].join(' ')
