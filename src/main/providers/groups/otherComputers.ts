import type { LendingComputer, ProviderView } from '@marnu/maker-shared/channels/providers'
import { type DeviceEntry, isComputer } from '@marnu/maker-shared/deviceLink/devices'
import { isRecord, recordOf, recordsIn } from '@marnu/maker-shared/records'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import { untilAborted } from '../../foundation/untilAborted'
import type { AnswerElsewhere } from '../types'

/** The way to the account's other computers. */
export interface ComputerLine {
  listDevices(): Promise<readonly DeviceEntry[]>
  /** What the computer tells of its providers. */
  askForProviders(deviceId: string): Promise<unknown>
  /** Fails with a `code` where the computer can't be reached. */
  answer(deviceId: string, ...request: Parameters<AnswerElsewhere>): ReturnType<AnswerElsewhere>
  /** Calls the listener with each device that comes, changes or goes. */
  onPresence(listener: (deviceId: string, isOnline: boolean) => void): () => void
}

/** So long what is known is taken for true; then it is read anew while one goes on with it. */
const FRESH_MS = 30_000
/** An agent waits for the first answer. */
const FIRST_LOOK_MS = 3000
const LOOK_LIMIT_MS = 10_000
/** Unless it tells before that it is back. */
const SILENT_MS = 60_000
/** A line that is cut for a moment only loses no answer. */
const GONE_MS = 8000

interface OtherComputersOptions {
  /** Null without an account. */
  readonly openLine: () => Promise<ComputerLine | null>
  readonly onChange: () => void
  /** A computer that could not be asked can be now. */
  readonly onBack: (deviceId: string) => void
  readonly now: () => number
  readonly log: Logger
}

/** What the account's other computers let this one use, as far as one knows without asking. */
export function createOtherComputers({ openLine, onChange, onBack, now, log }: OtherComputersOptions) {
  let computers: readonly LendingComputer[] = []
  let readAt = Number.NEGATIVE_INFINITY
  let reading: Promise<void> | undefined
  const silent = new Map<string, number>()
  const running = new Map<string, Set<AbortController>>()
  const leaving = new Map<string, NodeJS.Timeout>()
  const followed = new WeakSet<ComputerLine>()

  async function open(): Promise<ComputerLine | null> {
    const line = await openLine()
    if (line && !followed.has(line)) {
      followed.add(line)
      line.onPresence(notePresence)
    }
    return line
  }

  function notePresence(deviceId: string, isOnline: boolean): void {
    const known = computers.find((one) => one.deviceId === deviceId)
    clearTimeout(leaving.get(deviceId))
    leaving.delete(deviceId)
    if (!isOnline && running.has(deviceId)) {
      const giveUp = () => {
        for (const request of running.get(deviceId) ?? [])
          request.abort(new Error(`${nameOf(deviceId)} has gone offline`))
      }
      leaving.set(deviceId, setTimeout(giveUp, GONE_MS).unref())
    }
    if (isOnline) {
      silent.delete(deviceId)
      outdate()
    } else if (known && !known.away) {
      // It may have gone for a moment only, and will tell.
      computers = computers.map((one) => (one === known ? { ...one, away: 'offline', lastSeenAt: now() } : one))
      onChange()
    }
    if (reading || (known && isOnline)) void lookAnew()
  }

  async function read(isWanted: () => boolean): Promise<void> {
    const line = await open()
    const devices = (await line?.listDevices()) ?? []
    const others = devices.filter((device) => !device.isSelf && isComputer(device))
    const read = await Promise.all(others.map((device) => readComputer(device, line)))
    if (!isWanted()) return reading
    const isNews = JSON.stringify(read) !== JSON.stringify(computers)
    const there = new Set(computers.flatMap(({ deviceId, away }) => (away ? [] : [deviceId])))
    computers = read
    readAt = now()
    if (isNews) onChange()
    for (const { deviceId, away } of read) if (!away && !there.has(deviceId)) onBack(deviceId)
  }

  async function readComputer(device: DeviceEntry, line: ComputerLine | null): Promise<LendingComputer> {
    const { deviceId, name, lastSeenAt, online, remoteControlEnabled, controlEnabled } = device
    // Of one that is there it changes all the time. That is no news: whoever hears of news asks again.
    const known = { deviceId, name, lastSeenAt: null, providers: providersOf(deviceId) }
    if (!online) return { ...known, lastSeenAt, away: 'offline' }
    if (!remoteControlEnabled || !controlEnabled) return { ...known, away: 'closed' }
    try {
      const answer = await untilAborted(Promise.resolve(line?.askForProviders(deviceId)), timeLimit(LOOK_LIMIT_MS))
      return { ...known, providers: parseProviderViews(answer).filter((one) => one.remoteInvocationEnabled === true) }
    } catch (error) {
      log.info('the providers of another computer are not known', { deviceId, error: errorText(error) })
      return { ...known, away: 'silent' }
    }
  }

  /** It goes on counting until something newer is known. */
  const outdate = () => {
    readAt = Math.min(readAt, now() - FRESH_MS)
  }

  const nameOf = (deviceId: string) => computers.find((one) => one.deviceId === deviceId)?.name ?? 'the other computer'
  const providersOf = (deviceId: string) => computers.find((one) => one.deviceId === deviceId)?.providers ?? []

  function look(): Promise<void> {
    if (reading) return reading
    const isWanted = () => reading === own
    const own: Promise<void> = read(isWanted)
      .catch((error) => log.info('the other computers are not known', { error: errorText(error) }))
      .finally(() => {
        if (isWanted()) reading = undefined
      })
    reading = own
    return own
  }
  /** What is being read may be what was before. Whoever waits for it gets what is read now. */
  function lookAnew(): Promise<void> {
    reading = undefined
    return look()
  }

  const isSilent = (deviceId: string) => (silent.get(deviceId) ?? 0) > now()
  const shown = () =>
    computers.map((one): LendingComputer => (!one.away && isSilent(one.deviceId) ? { ...one, away: 'silent' } : one))

  return {
    /** For whoever shows them. Waits where nothing is known yet, or all have to be asked anew. */
    async list(isAnew: boolean): Promise<readonly LendingComputer[]> {
      if (isAnew || readAt === Number.NEGATIVE_INFINITY) await look()
      return shown()
    },
    /** Waits only where nothing is known yet, and not for long. */
    async prepare(): Promise<void> {
      if (now() - readAt < FRESH_MS) return
      const news = look()
      if (readAt === Number.NEGATIVE_INFINITY) await untilAborted(news, timeLimit(FIRST_LOOK_MS)).catch(() => undefined)
    },
    /** A provider there that could answer now. */
    find(deviceId: string, providerId: string): ProviderView | undefined {
      const { away, providers = [] } = computers.find((one) => one.deviceId === deviceId) ?? {}
      const provider = away || isSilent(deviceId) ? undefined : providers.find(({ id }) => id === providerId)
      return provider?.connected && !provider.suspended ? provider : undefined
    },
    async answer(deviceId: string, ...[request, wanted]: Parameters<AnswerElsewhere>): ReturnType<AnswerElsewhere> {
      const gone = new AbortController()
      const others = running.get(deviceId) ?? new Set()
      running.set(deviceId, others.add(gone))
      const end = () => {
        others.delete(gone)
        if (!others.size && running.get(deviceId) === others) running.delete(deviceId)
      }
      // Then nobody reads on.
      wanted?.addEventListener('abort', end, { once: true })
      const fail = (error: unknown): never => {
        end()
        // What it has refused itself has no code of the line.
        const isUnreachable = gone.signal.aborted || typeof recordOf(error).code === 'string'
        if (!isUnreachable || wanted?.aborted) throw error
        silent.set(deviceId, now() + SILENT_MS)
        outdate()
        throw new Error(`${nameOf(deviceId)} has not answered: ${errorText(error)}`, { cause: error })
      }
      async function* until(body: AsyncIterable<Buffer>) {
        try {
          yield* body
        } catch (error) {
          fail(error)
        } finally {
          end()
        }
      }
      try {
        const line = await open()
        if (!line) throw new Error('there is no account any more')
        const signal = wanted ? AbortSignal.any([wanted, gone.signal]) : gone.signal
        const answer = await line.answer(deviceId, request, signal)
        return { ...answer, body: until(answer.body) }
      } catch (error) {
        return fail(error)
      }
    },
    /** The next owner has others. */
    forget(): void {
      reading = undefined
      computers = []
      silent.clear()
      readAt = Number.NEGATIVE_INFINITY
    },
  }
}

/** What another computer tells of its providers. What can't be one is left out. */
function parseProviderViews(answer: unknown): readonly ProviderView[] {
  return recordsIn(recordOf(answer).providers).flatMap((provider) => {
    const { id, name, agents, connected, models, routing } = provider
    const isWhole = isProviderId(id) && typeof name === 'string' && typeof connected === 'boolean' && isRecord(models)
    if (!isWhole || !Array.isArray(agents) || !Object.values(models).every(Array.isArray)) return []
    const known = Object.entries(models).map(([agent, list]) => {
      const named = recordsIn(list).filter((model) => typeof model.id === 'string')
      return [agent, named.map((model) => ({ ...model, efforts: Array.isArray(model.efforts) ? model.efforts : [] }))]
    })
    const routes = Object.entries(isRecord(routing) ? routing : {}).filter(([, route]) => isRecord(route))
    return [{ ...provider, models: Object.fromEntries(known), routing: Object.fromEntries(routes) } as never]
  })
}
