/*
 * Offers a phone to agents as MCP tools. Every tool is registered through add, whose wrapper
 * checks the caller, asks for consent where the tool acts, fetches the phone, runs the work and
 * turns failures into error payloads. The tools themselves therefore just shape arguments and
 * results. The consent function is shared by all servers made from one call of createAndroidTools,
 * while create builds a separate server for its caller.
 */
import type { ImageCodec } from '@marnu/model-bridges/images/codec'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'
import { type Android, type AndroidCaller, AndroidDriverError, KEY_NAMES } from '../../android'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import {
  admitToOwnThings,
  type ConsentDeps,
  type ConsentReview,
  createToolConsent,
  dataPayload,
  errorPayload,
  logToolResultErrorCode,
  type ToolResult,
  type ToolServer,
} from '../framework'
import { stateResult } from './stateResult'

/**
 * These names must match the ones given to add. A tool that is not listed here runs without a
 * question to the user.
 */
const ACTS = ['android_press', 'android_type', 'android_swipe', 'android_launch'] as const

export interface AndroidToolsOptions extends ConsentReview {
  readonly consent: ConsentDeps
  readonly android: () => Promise<Android>
  readonly loadCodec: () => Promise<ImageCodec | undefined>
}

const NAME = 'marnu_android'
const device_serial = z
  .string()
  .max(200)
  .optional()
  .describe('One that android_devices lists. Without it the one that the user has chosen, or the only one.')
/**
 * Fractions are accepted, and the upper bound is a fixed limit that does not depend on the size of
 * the screen.
 */
const point = z.object({ x: z.number().min(0).max(20_000), y: z.number().min(0).max(20_000) })

/** The tools by which agents see and use a phone. Looking is free; what acts follows the session's rights. */
export function createAndroidTools({ android, loadCodec, consent, ...reviewer }: AndroidToolsOptions): ToolServer {
  const logger = createLogger('tools/android')
  const askToAct = createToolConsent(consent, { reviewer })
  return {
    name: NAME,
    isTrusted: true,
    groups: ['android'],
    create(caller) {
      const server = new McpServer({ name: NAME, version: '1.0.0' })
      const add = <Shape extends z.ZodRawShape>(
        name: string,
        description: string,
        inputSchema: Shape,
        work: (args: z.infer<z.ZodObject<Shape>>, phone: Android, who: AndroidCaller) => Promise<ToolResult>,
      ) => {
        // Undefined for android_devices and android_look, which skips the question below.
        const deed = ACTS.find((act) => act === name)
        const run = async (args: z.infer<z.ZodObject<Shape>>, { signal }: { signal: AbortSignal }) => {
          // Checked on every call rather than once in create, because the rights belong to a turn
          // and can differ in the next one.
          const admitted = admitToOwnThings(caller, consent.rightsOf)
          if (!admitted.ok) return errorPayload(admitted.errorCode, admitted.message)
          const { sessionId } = admitted
          // The question comes before android() is called, so a refused act never reaches the
          // phone. The signal lets a cancelled call be noticed while the question is open.
          const refusal = deed && (await askToAct(caller, { toolName: deed, input: args }, signal))
          // One catch covers both a phone that cannot be had and work that fails, so either gives
          // the agent an error payload instead of a rejection.
          const result = refusal
            ? errorPayload(refusal.code, refusal.message)
            : await android()
                .then((phone) => work(args, phone, { sessionId }))
                .catch(explain)
          // Refused consent passes through here too, whereas a caller who is not admitted has
          // already returned above.
          logToolResultErrorCode({ logger, server: NAME, tool: name, result, sessionId })
          return result
        }
        server.registerTool(name, { description, inputSchema }, run as never)
      }
      add('android_devices', 'Lists the Android devices that are connected to this computer.', {}, async (_, phone) =>
        dataPayload(await phone.status()),
      )
      add(
        'android_look',
        'Shows the screen of an Android device: a picture, and the things on it with their bounds in pixels of the screen (left, top, right, bottom).',
        { device_serial },
        async (args, phone, who) => stateResult(await phone.readState(args, who), loadCodec),
      )
      add(
        'android_swipe',
        'Draws a finger over the screen, in its pixels. Without an end it taps. Look again afterwards.',
        {
          device_serial,
          start: point,
          end: point.optional(),
          duration_ms: z.number().int().min(1).max(10_000).optional(),
        },
        async ({ end, duration_ms, ...args }, phone, who) => {
          // A start of (100, 200) alone becomes a swipe from there to the same point in 60 ms. A
          // given duration is kept, so a longer one holds the finger down; with an end but no
          // duration, undefined is passed on.
          const duration = duration_ms ?? (end ? undefined : TAP_MS)
          return dataPayload(await phone.swipe({ ...args, end: end ?? args.start, duration_ms: duration }, who))
        },
      )
      add(
        'android_type',
        'Types into the field that has the focus: letters, digits, blanks and . , : @ / _ + = % -',
        { device_serial, text: z.string().min(1).max(2000) },
        async (args, phone, who) => dataPayload(await phone.inputText(args, who)),
      )
      add(
        'android_press',
        `Presses a key: ${KEY_NAMES.join(', ')}.`,
        { device_serial, key: z.string().min(1).max(100) },
        async (args, phone, who) => dataPayload(await phone.pressKey(args, who)),
      )
      add(
        'android_launch',
        'Starts an app by its package, or one of its activities.',
        { device_serial, package: z.string().min(1).max(300), activity: z.string().min(1).max(300).optional() },
        async (args, phone, who) => dataPayload(await phone.launchApp(args, who)),
      )
      return server
    },
  }
}

/** Short enough for no menu to open. */
const TAP_MS = 60

/**
 * An AndroidDriverError keeps its own code, and everything else shares a general one. This
 * constant and TAP_MS may stand below their use because they are read when a tool runs, after the
 * module has loaded.
 */
const explain = (error: unknown): ToolResult =>
  errorPayload(error instanceof AndroidDriverError ? error.code : 'ANDROID_DRIVER_ERROR', errorText(error))
