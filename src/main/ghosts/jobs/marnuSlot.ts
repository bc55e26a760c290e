/*
 * Serves the marnu-request slot, through which a plug-in orders pictures, films and texts, keeps
 * media and asks after its jobs. A request is matched to a handler by its action, and the handler
 * checks the manifest before it does any work. Paid work takes one common path: it spends from an
 * allowance, starts a job, and then either waits for the end or hands back the job's number at
 * once. Refusals are plain return values, while an order or answer that fails inside a job is
 * thrown there and told from the job's state.
 */
import { randomInt } from 'node:crypto'
import { GHOST_JOBS, type GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import {
  type MediaCapability,
  type MediaPreferenceModel,
  mediaCapabilityOf,
  resolveMediaPreferenceModel,
} from '@marnu/maker-shared/mediaPreferences'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { MediaGeneration, MediaModel } from '../../media/types'
import type { RequestText } from '../../providers'
import type { GhostSlotRequest, GhostSlots, InstalledGhost } from '../types'
import { createAllowance } from './allowance'
import type { GhostDeposits } from './deposits'
import { createJobList, isJobId } from './jobList'
import {
  DEPOSITS,
  MAX_ANSWER_TOKENS,
  MAX_DEPOSITED_BYTES,
  MAX_NAME_CHARS,
  MAX_PICTURES,
  MAX_PROMPT_CHARS,
  ORDERS,
  TEXT_LIMIT_MS,
} from './limits'
import { wordsOf } from './words'

export interface MarnuSlotOptions {
  readonly slots: GhostSlots
  readonly deposits: GhostDeposits
  /** It loads with the first picture. */
  readonly generation: () => Promise<
    Pick<MediaGeneration, 'listModels' | 'getMediaPreferenceConfig' | 'order' | 'noteTold'>
  >
  readonly requestText: RequestText
  readonly log: Logger
}

type Message = GhostSlotRequest['message']
/**
 * What a job brings. Its fields are spread into the answer beside ok, jobId and status.
 */
type Result = Readonly<Record<string, unknown>>

/** What a plug-in can have made, and what the manifest says for it. */
const ORDERED = {
  generate_image: { kind: 'image', ability: 'image.generate', verb: '出图' },
  edit_image: { kind: 'image', ability: 'image.edit', verb: '改图' },
  generate_video: { kind: 'video', ability: 'video.generate', verb: '出片' },
} as const
/**
 * The abilities that media_model can be asked about; text.oneshot is not among them.
 */
const MEDIA_ABILITIES = Object.values(ORDERED).map(({ ability }) => ability)

const refuse = (message: string, errorCode = 'INVALID_REQUEST') => ({ ok: false, errorCode, message })
/**
 * Exactly 64 hex digits in lower case; capitals do not pass.
 */
const isHash = (value: unknown): value is string => typeof value === 'string' && /^[\da-f]{64}$/.test(value)

/** Whether the manifest lists it, as "image.edit". */
function mayOrder({ marnu }: GhostManifest, capability: string): boolean {
  // "image.edit" gives the group "image" and the item "edit". The defaults cover a name without a
  // dot.
  const [group = '', item = ''] = capability.split('.')
  const items: readonly string[] = (marnu as Readonly<Record<string, readonly string[]>> | undefined)?.[group] ?? []
  // The test for an own key comes first: for a group such as "constructor" the lookup above would
  // find an inherited function, which has no includes.
  return Object.hasOwn(GHOST_JOBS, group) && items.includes(item)
}

/** What the app does for plug-ins with the user's models and its media store. */
export function createMarnuSlot({ slots, deposits, generation, requestText, log }: MarnuSlotOptions) {
  const jobs = createJobList<Result>()
  // Media and text spend from the same allowance: 20 at once, then one more every three minutes.
  const orders = createAllowance(ORDERS)
  // Counted apart from the orders, so that keeping files uses up none of the paid ones.
  const depositing = createAllowance(DEPOSITS)

  /** With "mode": "submit" the plug-in asks for the result later, by the number of the job. */
  async function carryOut(
    { key }: InstalledGhost,
    { mode }: Message,
    verb: string,
    work: () => Promise<Result>,
  ): Promise<unknown> {
    // Two limits apply in turn: how often a plug-in orders, then how many of its jobs run at once.
    // Both refuse with RATE_LIMITED, and only the message tells them apart.
    if (!orders.take(key)) return refuse('请求过于频繁,请稍后再试', 'RATE_LIMITED')
    const started = jobs.start(key, work)
    if (!started) return refuse('同时进行的任务过多,请等待已提交的任务完成', 'RATE_LIMITED')
    const { jobId, job, done } = started
    // Noted for tellJob, which names the kind of work when the job has failed, perhaps long after
    // this call has returned.
    verbs.set(job, verb)
    if (mode === 'submit') return { ok: true, jobId, status: 'running' }
    // Any mode but "submit" waits here, and then gets the same form of answer as query_job gives.
    await done
    return tellJob(jobId, job)
  }
  // Held weakly by the job object, so that an entry here does not keep a job in memory once the
  // list has let go of it.
  const verbs = new WeakMap<object, string>()

  function tellJob(jobId: string, job: NonNullable<ReturnType<typeof jobs.find>>): unknown {
    if (job.status === 'running') {
      return { ok: true, jobId, status: 'running', elapsedSeconds: jobs.elapsedSeconds(job) }
    }
    // A finished text job, for example, gives ok, jobId, status, text and model side by side.
    if (job.status === 'done' && job.result) return { ok: true, jobId, status: 'done', ...job.result }
    // All other states end here, also a finished job without a result. The job's own error code is
    // passed on where it has one, else FAILED.
    return refuse(`${verbs.get(job)}失败:${job.error || '未知原因'}`, job.errorCode ?? 'FAILED')
  }

  // A string is looked up among the models of the user's settings, and what that yields is
  // returned as it is, with no fallback to the standard one. Callers must expect that there is no
  // model.
  function chooseModel(made: Awaited<ReturnType<typeof generation>>, capability: MediaCapability, wanted: unknown) {
    const { models, standard } = made.getMediaPreferenceConfig(capability)
    return typeof wanted === 'string' ? resolveMediaPreferenceModel<MediaModel>(models, wanted) : standard
  }

  // Goes from manifest to prompt, pictures and model, and reaches carryOut last, so that an order
  // refused on the way spends nothing of the allowance.
  async function makeMedia(action: keyof typeof ORDERED, ghost: InstalledGhost, message: Message): Promise<unknown> {
    const { key } = ghost
    const { kind, ability, verb } = ORDERED[action]
    const isEdit = action === 'edit_image'
    if (!mayOrder(ghost.manifest, ability)) return refuse(`插件未声明 Marnu ${ability} 能力`, 'PERMISSION_DENIED')
    const prompt = typeof message.prompt === 'string' ? message.prompt.trim() : ''
    if (!prompt || prompt.length > MAX_PROMPT_CHARS) return refuse('prompt 不合法')
    // A film can begin with a picture.
    const takesPictures = isEdit || kind === 'video'
    // Names after the sixteenth are dropped without a refusal, and generate_image ignores pictures
    // altogether.
    const names = takesPictures && Array.isArray(message.pictures) ? message.pictures.slice(0, MAX_PICTURES) : []
    // A name that is not a string becomes undefined here and so fails the count below.
    const read = await Promise.all(
      names.map((name) => (typeof name === 'string' ? deposits.readPicture(key, name) : undefined)),
    )
    const pictures = read.filter((picture) => picture !== undefined)
    // One picture that can't be read refuses the entire order: three names and two pictures give 2
    // < 3. An edit needs at least one picture, while a film may go without.
    if (pictures.length < names.length || (isEdit && !pictures.length)) {
      return refuse('pictures must name pictures that this plug-in may show', 'NOT_FOUND')
    }
    const made = await generation()
    // The capability whose models are searched comes from the kind and the pictures that were
    // read, not from the ability checked in the manifest.
    const model = chooseModel(made, mediaCapabilityOf(kind, pictures), message.model)
    if (!model) return refuse('当前没有可用的媒体模型', 'NOT_AVAILABLE')
    // Such wishes are cut to 40 characters, and left undefined if they are not strings.
    const text = (value: unknown) => (typeof value === 'string' ? value.slice(0, 40) : undefined)
    const { durationSeconds: seconds } = message
    // Whole seconds from 1 to 60: 7.9 becomes 7 and 90 becomes 60. Less than 1, NaN or no number
    // leaves the length open.
    const durationSeconds = typeof seconds === 'number' && seconds >= 1 ? Math.min(Math.trunc(seconds), 60) : undefined
    const wish = {
      ...{ prompt, pictures, durationSeconds, size: text(message.size), aspectRatio: text(message.aspectRatio) },
      ...{ resolution: text(message.resolution), quality: text(message.quality) },
    }
    return carryOut(ghost, message, verb, async () => {
      // No conversation shows it, and each order is meant to be a new one.
      const order = { sessionId: `plug-in:${key}`, model, wish, variant: randomInt(2 ** 47) }
      const outcome = await made.order(order, async () => {})
      // Comes before the look at the outcome, so that a failed order is noted as told too.
      await made.noteTold(outcome.id)
      // Thrown, because a returned value would count as the result of the job.
      if (!outcome.ok) throw Object.assign(new Error(outcome.message), { code: outcome.code })
      const { url, mimeType, model: modelId } = outcome.result
      // The made file joins the plug-in's deposits, under a name taken from the prompt. mimeType
      // and model come last in the spread, so they win over fields of the same name.
      return { ...(await deposits.addMade(key, url, wordsOf(prompt, MAX_NAME_CHARS))), mimeType, model: modelId }
    })
  }

  async function answerOnce(ghost: InstalledGhost, message: Message): Promise<unknown> {
    if (!mayOrder(ghost.manifest, 'text.oneshot'))
      return refuse('插件未声明 Marnu text.oneshot 能力', 'PERMISSION_DENIED')
    const { prompt, system = '', maxTokens = MAX_ANSWER_TOKENS } = message
    const isSound = typeof prompt === 'string' && typeof system === 'string' && typeof maxTokens === 'number'
    // prompt and system share one limit: 30,000 and 2,001 characters are together too many. The
    // test !(maxTokens >= 1) also refuses NaN, which maxTokens < 1 would let through.
    if (!isSound || !prompt.trim() || prompt.length + system.length > MAX_PROMPT_CHARS || !(maxTokens >= 1)) {
      return refuse('prompt 不合法')
    }
    return carryOut(ghost, message, '回答', async () => {
      // A higher wish is lowered to 4,000 without a refusal, and 12.7 becomes 12.
      const limit = Math.min(Math.trunc(maxTokens), MAX_ANSWER_TOKENS)
      const request = { purpose: 'plug-in', system, prompt, maxTokens: limit, timeoutMs: TEXT_LIMIT_MS }
      const answer = await requestText(request)
      if (!answer.ok) throw Object.assign(new Error(answer.reason), { code: 'NOT_AVAILABLE' })
      return { text: answer.text, model: answer.model }
    })
  }

  // Read after a deposit or release, so that the numbers already include the change.
  const quotaOf = async (ghostKey: string) => ({
    quotaUsedBytes: await deposits.usageOf(ghostKey),
    quotaLimitBytes: MAX_DEPOSITED_BYTES,
  })

  /** Why it may keep no media; null where it may. */
  function gateMediaCapability({ marnu }: GhostManifest): unknown {
    // A manifest without any marnu part gets its own message, apart from one whose media list
    // merely lacks "deposit". Releasing needs the same ability as depositing.
    if (!marnu) return refuse('本意识未声明 marnu 能力,无权请 Marnu 代办', 'PERMISSION_DENIED')
    if (marnu.media?.includes('deposit')) return null
    return refuse(
      '本意识未声明媒体「寄存」能力(身份卡 marnu.media 缺 "deposit"),请意识作者更新声明',
      'PERMISSION_DENIED',
    )
  }

  async function deposit({ key, manifest }: InstalledGhost, { data, mimeType, label }: Message): Promise<unknown> {
    const refused = gateMediaCapability(manifest)
    if (refused) return refused
    if (typeof data !== 'string' || typeof mimeType !== 'string') return refuse('data (Base64) and mimeType are needed')
    // Stands before the decoding, so that the allowance limits this costly step too.
    if (!depositing.take(key)) return refuse('寄存过于频繁,请稍后再试', 'RATE_LIMITED')
    const bytes = Buffer.from(data, 'base64')
    // Buffer.from skips what is not Base64 and does not throw, so only an empty result shows that
    // there was nothing to decode.
    if (!bytes.length) return refuse('data is not Base64')
    try {
      const kept = await deposits.deposit(key, bytes, mimeType, wordsOf(label, MAX_NAME_CHARS))
      const quota = await quotaOf(key)
      return kept ? { ok: true, ...kept, ...quota } : { ...refuse('寄存空间已满', 'TOO_LARGE'), ...quota }
    } catch (error) {
      log.warn('a plug-in could not keep a file', { ghost: key, error: errorText(error) })
      return refuse('The media store takes pictures, films and sounds only.', 'UNSUPPORTED')
    }
  }

  async function release({ key, manifest }: InstalledGhost, { hash }: Message): Promise<unknown> {
    const refused = gateMediaCapability(manifest)
    if (refused) return refused
    if (!isHash(hash)) return refuse('指纹格式不合法')
    try {
      const released = await deposits.release(key, hash)
      if (released) log.info('ghost marnu-request release_media done', { ghostId: key })
      // The answer is ok even where nothing was released; the plug-in has to look at released.
      return { ok: true, released, ...(await quotaOf(key)) }
    } catch (error) {
      log.warn('ghost marnu-request release_media failed', { ghostId: key, error: errorText(error) })
      return refuse('撤回寄存失败', 'INTERNAL')
    }
  }

  function queryJob({ key, manifest }: InstalledGhost, { jobId }: Message): unknown {
    // Any marnu part will do, since the job may be of any kind.
    if (!manifest.marnu) return refuse('本意识未声明 marnu 能力,无权请 Marnu 代办', 'PERMISSION_DENIED')
    if (!isJobId(jobId)) return refuse('jobId 不合法(mode:submit 受理时返回的任务号)')
    const job = jobs.find(key, jobId)
    return job ? tellJob(jobId, job) : refuse('查无此任务(可能已过期清理或应用重启丢失;请重新提交)', 'NOT_FOUND')
  }

  // Tells the standard model, as no wanted one is passed to chooseModel. It starts no job and
  // spends no allowance.
  async function tellModel({ manifest }: InstalledGhost, { capability }: Message): Promise<unknown> {
    const ability = MEDIA_ABILITIES.find((known) => known === capability)
    if (!ability) return refuse('未知的 Marnu 媒体能力')
    if (!mayOrder(manifest, ability)) return refuse(`插件未声明 Marnu ${ability} 能力`, 'PERMISSION_DENIED')
    const model: MediaPreferenceModel | null = chooseModel(await generation(), ability, undefined)
    if (!model) return refuse('当前没有可用的媒体模型', 'NOT_AVAILABLE')
    return { ok: true, capability: ability, modelId: model.modelId, providerId: model.providerId }
  }

  // The media actions share one method and need a wrapper that passes their name; the others take
  // ghost and message as they come.
  const actions: Readonly<Record<string, (ghost: InstalledGhost, message: Message) => unknown>> = {
    generate_image: (ghost, message) => makeMedia('generate_image', ghost, message),
    edit_image: (ghost, message) => makeMedia('edit_image', ghost, message),
    generate_video: (ghost, message) => makeMedia('generate_video', ghost, message),
    oneshot_text: answerOnce,
    ...{ deposit_media: deposit, release_media: release, query_job: queryJob, media_model: tellModel },
  }
  slots.add('marnu-request', ({ ghost, message }) => {
    const { action } = message
    // Only own keys count, so that an action such as "toString" does not reach an inherited
    // function.
    const act = typeof action === 'string' && Object.hasOwn(actions, action) ? actions[action] : undefined
    return act ? act(ghost, message) : refuse(`action must be one of ${Object.keys(actions).join(', ')}`)
  })

  // Covers what runs as a job, so not a deposit or a release.
  return { isBusy: jobs.isBusy }
}
