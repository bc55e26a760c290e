/*
 * Cuts answers and pushes of a shared session down to what one guest may see. Two tables map
 * channel names to functions that copy named fields, rewrite who is speaking and replace paths of
 * this computer in texts. The smaller functions build on each other: a queue shows its inputs, an
 * input is shown as a message, and a message gets its author from the same place as an input.
 * Undefined means that a value is left out, and it travels up until a list drops the entry or a
 * push is not sent. The view keeps no state beyond its options.
 */
import os from 'node:os'
import { authorityOf, isUserSpeaking, readAuthority } from '@marnu/maker-shared/authority'
import { sessionActivityChannels, sessionChannels } from '@marnu/maker-shared/channels'
import { harmlessInput } from '@marnu/maker-shared/harmlessInput'
import { NO_WISHES } from '@marnu/maker-shared/inputQueue'
import { baseName } from '@marnu/maker-shared/paths'
import { isRecord, type JsonRecord, recordOf, recordsIn } from '@marnu/maker-shared/records'

export interface GuestViewOptions {
  readonly sessionId: string
  /** Who looks. What he has written is his own there, and the owner's words are somebody else's. */
  readonly memberId: string
  readonly ownerName: string
  /** In which the agent works. The guest reads only what it is called. */
  readonly folder: string
}

/**
 * Gives what the guest sees of a value, or undefined to withhold it.
 */
type Show = (value: unknown) => unknown

const { maker, localDb } = sessionChannels
const { agentIsland } = sessionActivityChannels

/**
 * A message of another role is withheld whole, so a new role stays unseen until it is added here.
 */
const ROLES = new Set([
  ...['user', 'assistant', 'thinking', 'tool_use', 'tool_result', 'ask_user', 'plan_review', 'error'],
  ...['compact_boundary', 'task_prompt'],
])
/**
 * Folder, provider and SDK session are left out on purpose: row sets fixed values for them.
 */
const ROW = [
  ...['id', 'title', 'status', 'agentKind', 'model', 'effort', 'permissionMode', 'fastMode', 'planMode', 'preview'],
  ...['contextTokens', 'contextWindow', 'turnStartedAt', 'turnEndedAt', 'lastUserSendAt', 'createdAt', 'updatedAt'],
  'messageCount',
]
const MESSAGE = [
  ...['clientId', 'id', 'role', 'content', 'fullLength', 'createdAt', 'isStreaming', 'toolUseId', 'parentToolUseId'],
  ...['thinkingFinishedAtMs', 'thinkingDurationMs'],
]
/**
 * The author and the origin are missing here because writer words them anew for the guest who
 * looks.
 */
const META = [
  ...['parentToolUseId', 'autoResume', 'delivery', 'turnCompleted', 'turnStopped', 'filePatch', 'callOutcome'],
  ...['agentTaskStatus', 'isError', 'reason', 'isSyntheticTrigger', 'isContinuationTrigger'],
  ...['originalSyntheticTrigger', 'assistantPhase', 'awaitsPermission', 'permissionDecision'],
]
/**
 * The waiting inputs, the error and the recovery are not copied: queue makes its own.
 */
const QUEUE = [
  ...['sessionId', 'queuePaused', 'queueAbortPending', 'steeringQueueClientIds', 'editingClientIds', 'errorReason'],
  ...['clearBoundaryMs', 'activeClientId', 'activeSinceMs'],
]
const REQUEST = ['kind', 'requestId', 'toolUseId', 'toolName', 'input', 'title', 'description', 'questions', 'delivery']
const EVENTS = new Set([
  ...['text', 'thinking', 'tool_use', 'tool_result_full', 'tool_result', 'status', 'error', 'done'],
  ...['interaction_dismissed', 'compact_boundary', 'agent_task_update'],
])

/**
 * Copies one level only, and nested values come along whole, which is why many callers put hide
 * around it. Null is kept and undefined left out: {id: 1, title: null, x: 2} picked for id, title
 * and status gives {id: 1, title: null}.
 */
const pick = (value: unknown, names: readonly string[]): JsonRecord => {
  const record = recordOf(value)
  return Object.fromEntries(names.flatMap((name) => (record[name] === undefined ? [] : [[name, record[name]]])))
}

/**
 * What a guest gets to see of the one session into which he was let: each answer and each push as it goes on the line. What
 * isn't named here never leaves this computer.
 */
export function createGuestView({ sessionId, memberId, ownerName, folder }: GuestViewOptions) {
  const hide = hidePlaces(folder)
  // Entries for which show gives undefined or null vanish from the list.
  const each = (show: Show) => (list: unknown) => recordsIn(list).flatMap((entry) => show(entry) ?? [])

  // Also used for patches, which carry no id. A patch {status, workingDir} becomes {status}; with
  // the fixed values added it would overwrite fields that had not changed.
  const row: Show = (value) => ({
    ...(hide(pick(value, ROW)) as JsonRecord),
    // It has no folder there.
    ...(isWholeRow(value) && { ...NO_FOLDER, providerId: null, sdkSessionId: null, source: 'desktop', pinnedAt: null }),
  })

  /** Who wrote it, as the guest sees that: he himself, another guest, the owner, or whatever works for the owner. */
  function writer(about: JsonRecord): JsonRecord {
    const guest = recordOf(about.sharedTaskAuthor)
    // Has to be asked first: past this point a guest who speaks is taken for another one.
    if (guest.memberId === memberId) return { authority: authorityOf('user') }
    const authority = readAuthority(about)
    if (authority.speaker === 'guest') return { authority, sharedTaskAuthor: pick(guest, ['memberId', 'displayName']) }
    // What is left as the user's is the owner's, and turns into a guest named 'owner', because for
    // the one who looks only his own words are the user's.
    if (isUserSpeaking(authority)) {
      return { authority: authorityOf('guest'), sharedTaskAuthor: { memberId: 'owner', displayName: ownerName } }
    }
    return { authority, ...(about.origin !== undefined && { origin: pick(about.origin, ['kind']) }) }
  }

  const meta = (value: unknown, isInput: boolean): JsonRecord => ({
    ...(hide(pick(value, META)) as JsonRecord),
    ...(isInput && writer(recordOf(value))),
  })

  const message: Show = (value) => {
    const { role, content, persistedContent, agentMeta } = recordOf(value)
    if (!ROLES.has(String(role)) || typeof content !== 'string') return undefined
    const isInput = role === 'user'
    // What is being written goes on with the next piece, and so has to stay as long as it is.
    const said = role === 'assistant' || role === 'thinking' || isInput ? content : hide(content)
    // The picked fields come first, so that the content chosen above replaces the copied one.
    return {
      ...pick(value, MESSAGE),
      content: said,
      ...(isInput && typeof persistedContent === 'string' && { persistedContent: harmlessInput(persistedContent) }),
      agentMeta: meta(agentMeta, isInput),
    }
  }

  const input: Show = (value) => {
    const { clientId, chatMessage, persistedContent, isHeld, autoResume, autoResumeInfo } = recordOf(value)
    // Whether interrupted work goes on is for the owner, and the words for it are the agent's.
    if (autoResumeInfo) return undefined
    const by = writer(recordOf(value))
    // The role is set to 'user' so that message treats the text as input and lets the persisted
    // content through.
    const shown = recordOf(message({ ...recordOf(chatMessage), role: 'user', persistedContent }))
    return {
      ...by,
      ...{ clientId, text: shown.content, persistedContent: shown.persistedContent },
      chatMessage: { ...shown, agentMeta: by },
      createOpts: NO_WISHES,
      ...(isHeld === true && { isHeld }),
      ...(autoResume === true && { autoResume }),
    }
  }

  const queue: Show = (value) => {
    const { pendingQueue, activeGuestId, activeClientId, error } = recordOf(value)
    // It is somebody else's turn when one is active and not this guest's: with 'm2' active, 'm1'
    // gets isOthersTurn, and so does he when the owner's turn has no guest id. With nothing active
    // the field is absent.
    return {
      ...pick(value, QUEUE),
      pendingQueue: each(input)(pendingQueue),
      // To try again is for the owner.
      ...{ canSteer: false, recovery: null, error: hide(error) },
      ...(activeClientId != null && activeGuestId !== memberId && { isOthersTurn: true }),
    }
  }

  const question: Show = (value) => {
    const { kind, questions } = recordOf(value)
    // One secret question withholds the whole request, with the harmless ones beside it.
    const isSecret = recordsIn(questions).some((one) => one.isSecret === true)
    if (isSecret || (kind !== 'permission' && kind !== 'ask_user_question' && kind !== 'plan_review')) return undefined
    const { plan } = recordOf(value)
    return hide({ ...pick(value, REQUEST), ...(kind === 'plan_review' && { plan, planFilePath: '' }) })
  }

  const event: Show = (value) => {
    const { type, data, agentMeta } = recordOf(value)
    if (!EVENTS.has(String(type))) return undefined
    // Streamed pieces go out as they are, for the same reason as the content of a message.
    const isStreamed = type === 'text' || type === 'thinking'
    return {
      ...pick(value, ['type', 'source', 'turnScope', 'sessionInstanceId', 'sessionTurnGeneration', 'runtimeRecovery']),
      data: isStreamed ? data : hide(type === 'done' ? pick(data, ['status', 'reason', 'durationMs']) : data),
      ...(isRecord(agentMeta) && { agentMeta: meta(agentMeta, false) }),
    }
  }

  /** Nothing of it waits for a guest but a question that he can answer. */
  const activity: Show = (value) => {
    const { phase, interactionKind, isAtWork } = recordOf(value)
    const asks = phase === 'needs-interaction' && interactionKind === 'ask_user_question'
    // With work going on, a wait for a permission is shown as 'running', and a wait for an answer
    // stays 'needs-interaction'. Without work either one is 'idle', as are 'completed' and
    // 'error'.
    const isOver = phase === 'completed' || phase === 'error' || (phase === 'needs-interaction' && isAtWork !== true)
    const shown = isOver ? 'idle' : phase === 'needs-interaction' && !asks ? 'running' : phase
    return { sessionId, phase: shown, isAtWork, currentActionSummary: null, ...(asks && { interactionKind }) }
  }

  const withQueue = (name: string) => (value: unknown) => ({
    ...pick(value, [name]),
    projection: queue(recordOf(value).projection),
  })
  // Keyed by channel name. A channel that is added to the router gives guests null until it has an
  // entry here.
  const answers: Readonly<Record<string, Show>> = {
    [maker.send.name]: (value) => hide(pick(value, ['accepted', 'clientId', 'queued', 'code', 'message'])),
    [maker.stopTurn.name]: queue,
    [maker.input.getProjection.name]: queue,
    [maker.input.drop.name]: withQueue('dropped'),
    [maker.input.updateContent.name]: withQueue('updated'),
    [maker.listActive.name]: each((value) => ({
      ...pick(value, ['sessionId', 'agentKind', 'isTurnRunning', 'turnStartedAtMs', 'openText']),
      runningTasks: hide(recordsIn(recordOf(value).runningTasks)),
    })),
    [maker.resolveInteraction.name]: () => null,
    [maker.listPendingInteractions.name]: each((value) => {
      const request = question(recordOf(value).request)
      // A request that question withholds is undefined here, and so the list drops it.
      return request && { ...pick(value, ['persistId']), request }
    }),
    // A session that was not found stays the empty value it was, instead of becoming a row without
    // content.
    [localDb.sessions.get.name]: (value) => value && row(value),
    [localDb.sessions.list.name]: each(row),
    [localDb.messages.list.name]: (value) => ({
      ...pick(value, ['hasMore', 'hasNewer']),
      messages: each(message)(recordOf(value).messages),
    }),
    [localDb.messages.getMany.name]: each(message),
    [agentIsland.readSessionSnapshots.name]: each(activity),
  }

  const withPart = (name: string, show: Show, names: readonly string[]) => (value: unknown) => {
    // Without its main part the push is not sent at all, not even its ids.
    const part = show(recordOf(value)[name])
    return part === undefined ? undefined : { ...pick(value, names), [name]: part }
  }
  const pushes: Readonly<Record<string, Show>> = {
    [maker.onEvent.name]: withPart('event', event, ['sessionId', 'persistId', 'createdAt', 'textOffset']),
    [maker.onInteractionRequest.name]: withPart('request', question, ['sessionId', 'persistId']),
    [maker.onInteractionDismissed.name]: (value) => pick(value, ['sessionId', 'requestId', 'reason', 'resolvedAs']),
    [maker.input.onProjection.name]: queue,
    [localDb.sessionsPush.onPatched.name]: withPart('patch', row, ['sessionId']),
    [localDb.messages.onCreated.name]: withPart('message', message, ['sessionId']),
    [localDb.messages.onDeleted.name]: (value) => pick(value, ['sessionId', 'clientId', 'clientIds']),
  }

  return {
    // The request has been carried out by now: null hides its result and does not undo it.
    answer: (channel: string, value: unknown): unknown => answers[channel]?.(value) ?? null,
    /** Undefined for what isn't his to hear. */
    push(channel: string, payload: unknown): unknown {
      // This payload is a list over several sessions with no session id of its own, so it has to
      // be filtered here, before the check below would discard it.
      if (channel === agentIsland.onSessionSnapshots.name) {
        const own = recordsIn(payload).filter((one) => one.sessionId === sessionId)
        return own.length ? own.map(activity) : undefined
      }
      return recordOf(payload).sessionId === sessionId ? pushes[channel]?.(payload) : undefined
    },
  }
}

const NO_FOLDER = { workspaceKind: 'dialogue', workingDir: '' } as const

const isWholeRow = (value: unknown) => recordOf(value).id !== undefined

/** Changes all texts of a value: a folder's name stands for the way to it. */
function hidePlaces(folder: string): Show {
  // An empty folder or '/' is left out, since replacing it would tear up texts everywhere. With
  // the home '/home/a' and the folder '/home/a/proj', '/home/a/proj/x.ts' becomes 'proj/x.ts' and
  // '/home/a/notes' becomes '~/notes'. With the home first, the folder would no longer be found.
  const names = [[folder, baseName(folder)] as const, [os.homedir(), '~'] as const].filter(
    ([place]) => place.length > 1,
  )
  // Long before short, since one can lie in the other, and each also as JSON has it.
  const places = names.flatMap(([place, name]) => [
    [JSON.stringify(place).slice(1, -1), name] as const,
    [place, name] as const,
  ])
  const hide: Show = (value) => {
    if (typeof value === 'string') return places.reduce((text, [place, name]) => text.replaceAll(place, name), value)
    if (Array.isArray(value)) return value.map(hide)
    return isRecord(value) ? Object.fromEntries(Object.entries(value).map(([key, one]) => [key, hide(one)])) : value
  }
  return hide
}
