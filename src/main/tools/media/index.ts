/*
 * Gives agents MCP tools that order pictures and films from the user's providers, and that list
 * the models and what was ordered. A handler turns its arguments into an Order; make then picks
 * the model, reads the reference pictures and passes both to generation.order, with a callback
 * that asks for consent. Whatever a tool returns or throws goes through answer, which makes
 * payloads of errors and logs their codes. Nothing about an order is kept here: its state belongs
 * to generation.
 */
import { mediaCapabilityOf, resolveMediaPreferenceModel } from '@marnu/maker-shared/mediaPreferences'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'
import { errorCode, errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { MediaFiles, MediaGeneration, MediaModel, MediaWish } from '../../media/types'
import {
  type ConsentDeps,
  createToolConsent,
  errorPayload,
  logToolResultErrorCode,
  okPayload,
  refuse,
  type ToolCaller,
  type ToolResult,
  type ToolServer,
} from '../framework'
import { readReferencePicture } from './referencePictures'

export interface MediaToolsOptions {
  /**
   * A plain object with these five methods will do, as the test gives one.
   */
  readonly generation: Pick<
    MediaGeneration,
    'listModels' | 'getMediaPreferenceConfig' | 'order' | 'noteTold' | 'listOrders'
  >
  readonly files: Pick<MediaFiles, 'pathOf'>
  readonly consent: ConsentDeps
}

const NAME = 'marnu_media'

/**
 * Both tools take these fields. The prompt is trimmed before its length is checked, so one of
 * blanks alone is turned down. A call without a variant carries 1, so repeating it with the same
 * arguments gives the same order again.
 */
const COMMON = {
  prompt: z.string().trim().min(1).max(32_000).describe('All that is to be seen, in whole sentences.'),
  model: z
    .string()
    .optional()
    .describe('An id of list_media_models. Without it the one that the user has chosen is taken.'),
  aspect_ratio: z.string().max(20).optional().describe('Width to height, such as 16:9.'),
  resolution: z.string().max(10).optional(),
  more: z.record(z.string().max(64), z.unknown()).optional().describe('What else the options of the model name.'),
  variant: z
    .number()
    .int()
    .min(1)
    .max(100)
    .default(1)
    .describe('For several versions of the same: number them. The same call again gives what was made before.'),
}
/**
 * The default makes pictures a list in any case, so the handler needs no check for undefined.
 */
const IMAGE = {
  ...COMMON,
  pictures: z
    .array(z.string().min(1))
    .max(16)
    .default([])
    .describe('To be changed or combined: files of the working directory, or what a tool here has answered as url.'),
  size: z.string().max(20).optional().describe('"auto", or width and height in pixels.'),
  quality: z.enum(['auto', 'low', 'medium', 'high']).optional(),
}
/**
 * A film takes one picture at most, which the handler wraps into a list of none or one to fit
 * Order.
 */
const VIDEO = {
  ...COMMON,
  picture: z.string().min(1).optional().describe('With which the film begins; named as for generate_image.'),
  duration_seconds: z.number().int().min(1).max(60).optional(),
}

/**
 * The common form of both tools' arguments. Its pictures are still names as the agent gave them;
 * the wish leaves them out because make adds them only once they are read.
 */
interface Order {
  readonly toolName: string
  readonly kind: MediaModel['kind']
  readonly model: string | undefined
  readonly pictures: readonly string[]
  readonly wish: Omit<MediaWish, 'pictures'>
  readonly variant: number
}

/** The tools by which agents make pictures and films with the user's own providers. */
export function createMediaTools({ generation, files, consent }: MediaToolsOptions): ToolServer {
  const logger = createLogger('tools/media')
  const askToSpend = createToolConsent(consent)

  // A model that is asked for by id must be found among those of this kind: if it isn't, the call
  // is refused and the standard one doesn't step in, as the user might then pay for something
  // else.
  function chooseModel({ kind, model: wanted, pictures }: Order): MediaModel {
    // The pictures count for the capability, so the standard model for changing pictures can be
    // another than the one for making them from words.
    const { standard } = generation.getMediaPreferenceConfig(mediaCapabilityOf(kind, pictures))
    const model = wanted ? resolveMediaPreferenceModel(generation.listModels(kind), wanted) : standard
    if (model) return model
    throw refuse('NOT_AVAILABLE', wanted ? `There is no model "${wanted}" for this now.` : '当前没有可用的媒体模型')
  }

  // The order of steps matters: session, model and pictures are settled before generation.order
  // runs, so a wrong model id or a missing file fails before the user is asked to pay.
  async function make(order: Order, caller: ToolCaller, signal: AbortSignal): Promise<ToolResult> {
    const { sessionId } = caller
    if (!sessionId) throw refuse('NO_SESSION_CONTEXT', 'It is not known in which conversation this would appear.')
    const { toolName, kind, wish, variant } = order
    const model = chooseModel(order)
    // One picture that can't be read fails the whole call.
    const pictures = await Promise.all(order.pictures.map((name) => readReferencePicture(name, caller, files)))
    const { prompt, ...details } = wish
    // What the user sees when asked: the model by name and provider instead of its id, the
    // pictures by name instead of their bytes, and no field that was left out. With no pictures
    // the last spread gets 0, which adds nothing.
    const input = {
      prompt,
      model: `${model.name} (${model.providerName})`,
      ...Object.fromEntries(Object.entries(details).filter(([, value]) => value !== undefined)),
      ...(order.pictures.length && { pictures: order.pictures }),
    }
    const outcome = await generation.order({ sessionId, model, wish: { ...wish, pictures }, variant }, async () => {
      // Saying no is done by throwing, since a callback that simply returns means consent. The
      // refusal keeps its code on the way to answer, which puts it into the payload.
      const refusal = await askToSpend(caller, { toolName, input }, signal)
      if (refusal) throw refuse(refusal.code, refusal.message)
    })
    // Whoever has gone asks again, and then gets this.
    if (!signal.aborted) await generation.noteTold(outcome.id)
    if (!outcome.ok && outcome.isPostponed) {
      // Nothing has failed yet, and another order would be paid for as well.
      const note = `It is being made, and appears in the conversation by itself once ${model.providerName} can be asked again. The user sees what to do. Do not order it again.`
      return okPayload({ id: outcome.id, state: 'running', reason: outcome.message, note })
    }
    // The id goes along with a failure too, so that the agent can tell which order it was.
    if (!outcome.ok) return errorPayload(outcome.code, outcome.message, { id: outcome.id })
    const { url } = outcome.result
    const note = `The user sees ${kind === 'image' ? 'the picture' : 'the film'} in the conversation already: do not embed it again.`
    return okPayload({ id: outcome.id, url, file: outcome.file, model: model.id, note })
  }

  // Nothing that work rejects with gets past this. An error with a code keeps it, any other
  // becomes INTERNAL, and the log line comes after that, so that it covers refusals as well.
  async function answer(tool: string, caller: ToolCaller, work: () => Promise<ToolResult>): Promise<ToolResult> {
    const result = await work().catch((error) => errorPayload(errorCode(error) ?? 'INTERNAL', errorText(error)))
    logToolResultErrorCode({ logger, server: NAME, tool, result, sessionId: caller.sessionId })
    return result
  }

  function listModels(): ToolResult {
    // Called without a kind, this gives pictures and films together; makes tells them apart.
    const models = generation.listModels().map(({ id, kind, name, providerName, supportsEdit, options }) => ({
      id,
      makes: kind,
      name,
      provider: providerName,
      takes_pictures: supportsEdit,
      options,
    }))
    return okPayload({ models })
  }

  function addImages(server: McpServer, caller: ToolCaller): void {
    const toolName = 'generate_image'
    const description =
      'Makes a picture, or changes pictures, with a provider of the user. It costs the user money, and appears in the conversation by itself. Make one only when the user wants it.'
    server.registerTool(toolName, { description, inputSchema: IMAGE }, (args, { signal }) => {
      const { prompt, size, aspect_ratio: aspectRatio, resolution, quality, more, model, pictures, variant } = args
      // From here on the names are those of MediaWish, so aspect_ratio becomes aspectRatio. Fields
      // that the agent left out stay undefined, and make drops them from what the user sees.
      const wish = { prompt, size, aspectRatio, resolution, quality, more }
      const order: Order = { toolName, kind: 'image', model, pictures, wish, variant }
      return answer(toolName, caller, () => make(order, caller, signal))
    })
  }

  function addVideos(server: McpServer, caller: ToolCaller): void {
    const toolName = 'generate_video'
    const description =
      'Makes a short film with a provider of the user. It takes minutes, costs the user money, and appears in the conversation by itself. Make one only when the user wants it.'
    server.registerTool(toolName, { description, inputSchema: VIDEO }, (args, { signal }) => {
      const { prompt, aspect_ratio: aspectRatio, resolution, duration_seconds, more, model, picture, variant } = args
      const wish = { prompt, aspectRatio, resolution, durationSeconds: duration_seconds, more }
      const order: Order = { toolName, kind: 'video', model, pictures: picture ? [picture] : [], wish, variant }
      return answer(toolName, caller, () => make(order, caller, signal))
    })
  }

  function addLists(server: McpServer, caller: ToolCaller): void {
    const models = 'Lists the models that make pictures and films for the user, with what each can do.'
    server.registerTool('list_media_models', { description: models }, () =>
      answer('list_media_models', caller, async () => listModels()),
    )
    const orders =
      'Tells what has become of the pictures and films that were ordered in this conversation, the latest first.'
    // Without a session the answer is an empty list, whereas make refuses such a caller.
    server.registerTool('list_generated_media', { description: orders }, () =>
      answer('list_generated_media', caller, async () =>
        okPayload({ media: caller.sessionId ? await generation.listOrders(caller.sessionId) : [] }),
      ),
    )
  }

  return {
    name: NAME,
    isTrusted: true,
    groups: ['media'],
    // Which tools there are is settled when the server is made: without a model for films, say,
    // generate_video is missing, and a model added later shows up only in a server created after
    // that. The two lists are there in any case.
    create(caller) {
      const server = new McpServer({ name: NAME, version: '1' })
      if (generation.listModels('image').length) addImages(server, caller)
      if (generation.listModels('video').length) addVideos(server, caller)
      addLists(server, caller)
      return server
    },
  }
}
