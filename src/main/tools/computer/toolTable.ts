/*
 * Holds the table of tools that an agent may use on other programs' windows, each with its text
 * for the agent and the zod checks of its arguments. Schemas that several tools share are built
 * once and spread into the entries, so a change to one of them reaches each tool that uses it. The
 * table is checked against ComputerTool but keeps its literal keys, from which the type of tool
 * names is derived. Replay wraps an entry's shape in z.object to check recorded arguments before
 * it repeats them.
 */
import * as z from 'zod'

/**
 * Tools that don't act leave acts out: its type is true or nothing, so false doesn't compile.
 * click and launch_app carry it, get_window_state and verify_state don't.
 */
export interface ComputerTool {
  /** The agent reads it. */
  readonly description: string
  /**
   * A bare set of fields rather than a z.object, so that entries can be put together by spreading.
   * Once wrapped in z.object, keys that the shape doesn't name are dropped: a recorded argument
   * missing here doesn't reach the driver on replay.
   */
  readonly inputShape: z.ZodRawShape
  /** It changes something, so the session's rights count. */
  readonly acts?: true
}

/**
 * Required as it stands. list_windows and replay_trajectory add optional() where they use it,
 * which leaves this schema as it is for the others.
 */
const pid = z.number().int().positive().describe('As list_windows tells it.')
/**
 * Zero passes here, while a pid must be at least 1.
 */
const windowId = z.number().int().nonnegative().describe('As list_windows tells it.')
/**
 * Both are required wherever this is spread. Together with the session id they make up the key
 * under which WindowSnapshots keeps what was seen of a window.
 */
const window = { pid, window_id: windowId }
/**
 * Only the length is checked, from 1 to 100 characters. The form is read later by elementOf, which
 * splits at the colon: "s1:12" means the look "s1" and the element_index 12. set_value uses this
 * schema directly, so there a token is required.
 */
const token = z.string().min(1).max(100)
/**
 * Optional, since a tool can also be aimed by x and y, or at the window as a whole. The shape
 * accepts a call with a token, with a point, with both or with neither: type_text with just pid,
 * window_id and text passes.
 */
const element = token
  .optional()
  .describe('"<snapshot_id>:<N>" names row [N] of the last get_window_state. Each further look makes it stale.')
/**
 * Fractions and negative numbers pass. drag, zoom and move_cursor have required coordinates of
 * their own and don't use this one.
 */
const x = z.number().optional().describe('In the window, in pixels of its last picture. Only for what has no row.')
const y = z.number().optional()
/**
 * At most four of the five names, and a name may come twice. click, right_click and drag take the
 * list as "modifier", but press_key as "modifiers". Under the wrong key it would be dropped by
 * z.object without an error.
 */
const modifier = z
  .array(z.enum(['ctrl', 'shift', 'alt', 'meta', 'cmd']))
  .max(4)
  .optional()
/**
 * For tools that aim at a row or a point. set_value stays out because it needs a token, and drag
 * because it needs two points.
 */
const place = { ...window, element_token: element, x, y }
/**
 * Shared by start_recording and replay_trajectory, so that a folder name accepted for recording
 * also passes the check for the replay.
 */
const folder = z.string().min(1).max(4000).describe("A folder in the session's working directory.")

/** What agents can do in other programs' windows. The driver has more: what takes the mouse or the keyboard from the user stays out. */
export const COMPUTER_TOOLS = {
  list_windows: {
    description:
      'Lists the windows of other programs, with the program and, if known, the project that each belongs to.',
    inputShape: {
      process_name: z.string().max(200).optional().describe('Only those of this program.'),
      app: z.string().max(200).optional().describe('The same.'),
      pid: pid.optional(),
      query: z.string().max(200).optional().describe('Words in titles, programs and command lines.'),
      workspace_root: z.string().max(4000).optional().describe('Only windows that belong to this project.'),
      on_screen_only: z.boolean().optional(),
    },
  },
  list_apps: {
    description: 'Lists the programs with windows, and those that can be started.',
    inputShape: {},
  },
  get_window_state: {
    description:
      'Looks at a window: its tree, where each thing that can be used has a row [N], and a picture. Look before you act, and again afterwards.',
    inputShape: {
      ...window,
      capture_mode: z
        .enum(['som', 'ax', 'vision'])
        .optional()
        .describe('"ax": only the tree, which is quicker. "vision": only the picture. Else both.'),
      screenshot: z.boolean().optional().describe('The same as "vision".'),
      include_screenshot: z.boolean().optional(),
      query: z.string().max(200).optional().describe('Only rows with these words, and what they stand in.'),
      max_elements: z.number().int().min(1).max(5000).optional().describe('250 unless you say so.'),
    },
  },
  verify_state: {
    description: 'Waits until something holds in a window, such as a text in a field.',
    inputShape: {
      ...window,
      expect: z
        .array(
          z.strictObject({
            element: z
              .strictObject({
                selector: z.strictObject({
                  role: z.string().min(1).max(200).optional(),
                  label_contains: z.string().min(1).max(1000).optional(),
                }),
                exists: z.literal(true).optional(),
                enabled: z.boolean().optional(),
                selected: z.boolean().optional(),
                value_equals: z.string().max(10_000).optional(),
              })
              .optional(),
            window: z.strictObject({ exists: z.boolean().optional() }).optional(),
          }),
        )
        .min(1)
        .max(8)
        .describe('All of it must hold.'),
      timeout_ms: z.number().int().min(0).max(10_000).optional(),
      stable_samples: z.number().int().min(1).max(5).optional(),
      include_screenshot: z.boolean().optional(),
    },
  },
  zoom: {
    description: 'Shows a part of a window larger.',
    inputShape: { ...window, x1: z.number(), y1: z.number(), x2: z.number(), y2: z.number() },
  },
  get_agent_cursor_state: { description: 'Tells where your own cursor stands.', inputShape: {} },
  move_cursor: {
    description: "Moves your own cursor, which the user sees. The user's mouse stays where it is.",
    inputShape: { x: z.number(), y: z.number() },
  },
  click: {
    description: 'Clicks something in a window.',
    inputShape: { ...place, button: z.enum(['left', 'right', 'middle']).optional(), modifier },
    acts: true,
  },
  double_click: { description: 'Clicks something twice.', inputShape: place, acts: true },
  right_click: { description: 'Opens the menu of something.', inputShape: { ...place, modifier }, acts: true },
  drag: {
    description: 'Drags from one place of a window to another.',
    inputShape: { ...window, from_x: z.number(), from_y: z.number(), to_x: z.number(), to_y: z.number(), modifier },
    acts: true,
  },
  scroll: {
    description: 'Scrolls a window, or something in it.',
    inputShape: {
      ...place,
      direction: z.enum(['up', 'down', 'left', 'right']),
      by: z.enum(['line', 'page']).optional(),
      amount: z.number().int().min(1).max(50).optional(),
    },
    acts: true,
  },
  type_text: {
    description: 'Types a text into a field, where its cursor is. To replace what stands there, use set_value.',
    inputShape: { ...place, text: z.string().min(1).max(100_000) },
    acts: true,
  },
  set_value: {
    description: 'Gives a field this text, or a control this value.',
    inputShape: { ...window, element_token: token, value: z.string().max(100_000) },
    acts: true,
  },
  press_key: {
    description: 'Presses a key in a window, such as Return, Tab or F5.',
    inputShape: { ...place, key: z.string().min(1).max(50), modifiers: modifier },
    acts: true,
  },
  hotkey: {
    description: 'Presses several keys together in a window, such as ["ctrl", "s"].',
    inputShape: { ...place, keys: z.array(z.string().min(1).max(50)).min(1).max(6) },
    acts: true,
  },
  invoke_menu: {
    description: 'Chooses an entry of a program\'s menu bar, such as ["File", "Save"].',
    inputShape: { ...window, path: z.array(z.string().min(1).max(200)).min(1).max(10) },
    acts: true,
  },
  launch_app: {
    description: 'Starts a program in the background, and names its windows.',
    inputShape: {
      name: z.string().min(1).max(1000).describe('As list_apps names it.'),
      urls: z.array(z.string().min(1).max(4000)).max(20).optional().describe('Files or addresses to open with it.'),
    },
    acts: true,
  },
  kill_app: {
    description: 'Ends a program that you have started, at once. What is not saved there is lost.',
    inputShape: { pid },
    acts: true,
  },
  start_recording: {
    description: 'Writes down from now on what you do in windows, with pictures, so that it can be repeated.',
    inputShape: { dir: folder },
    acts: true,
  },
  stop_recording: { description: 'Ends the recording.', inputShape: {} },
  replay_trajectory: {
    description:
      'Repeats what was recorded. Where a password was typed it stops: ask the user to type it, then go on with from_step.',
    inputShape: {
      dir: folder,
      pid: pid.optional().describe('The window in which to repeat it. Else the recorded one.'),
      window_id: windowId.optional(),
      from_step: z.string().max(20).optional().describe('As the last replay has named it.'),
    },
    acts: true,
  },
} satisfies Readonly<Record<string, ComputerTool>>

/**
 * Works because satisfies leaves the keys literal. If the table were annotated as a Record<string,
 * ComputerTool> instead, this would widen to string, and a misspelled name in the list of replayed
 * tools would compile.
 */
export type ComputerToolName = keyof typeof COMPUTER_TOOLS
