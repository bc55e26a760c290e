/*
 * Runs one tool of a plug-in for an agent and turns what comes back into an answer. The steps go
 * from cheap to binding: the plug-in, the tool, the files and the folder are checked first, then
 * the user is asked, and only after a yes are media granted, a folder opened and the tool called.
 * The plug-in is looked up again after the question, since it may have been exchanged while it was
 * open. Known failures come back as error payloads, while bad files or folders are thrown as
 * refusals for the caller to handle.
 */
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { isWithin, realPath } from '@marnu/host-files/places'
import { operationOf } from '@marnu/maker-shared/ghosts/operation'
import { toolNotFoundMessage } from '../../ghosts'
import type { GhostCalls, InstalledGhost } from '../../ghosts/types'
import type { MediaFiles } from '../../media/types'
import {
  type ConsentDeps,
  type ConsentReview,
  createToolConsent,
  errorPayload,
  okPayload,
  refuse,
  type ToolCaller,
  type ToolConsent,
  type ToolResult,
} from '../framework'
import { findAttachments, grantNamedMedia, handOver, requireOwnTurn } from './handedFiles'
import { hoistMediaFields, listShownMedia } from './hoistMedia'
import { MAX_RESULT_CHARS } from './limits'
import type { createToolUses } from './toolUses'
import type { DescribeNamedFiles, EnsureSetup, FoundGhost, ShowMedia } from './types'

interface GhostCallerDeps extends ConsentReview {
  readonly calls: Pick<GhostCalls, 'callGhostTool'>
  readonly consent: ConsentDeps
  readonly files: Pick<MediaFiles, 'keep' | 'pathOf'>
  /** Opens a folder to a plug-in until the signal, and answers what it gets in by. */
  readonly openDeposit: (ghostKey: string, folder: string, signal: AbortSignal) => Promise<string>
  /** What the agent has to read to find files of the plug-in that its answer names. Empty where it names none. */
  readonly describeNamedFiles: DescribeNamedFiles
  readonly showMedia: ShowMedia
  /** Asks the user for what the plug-in needs before it can work. */
  readonly ensureSetup: EnsureSetup
  /** False for places that nobody but the user may write to. */
  readonly isPathAllowed: (place: string) => boolean
  readonly toolUses: ReturnType<typeof createToolUses>
  readonly find: (caller: ToolCaller, reference: string, namespace: string | null | undefined) => FoundGhost
}

interface CallArgs {
  readonly ghost_id: string
  readonly namespace?: string | null | undefined
  readonly tool: string
  readonly args: Readonly<Record<string, unknown>>
  readonly attachments?: readonly string[] | undefined
  readonly save_dir?: string | undefined
}

/** Calls a plug-in's tool for an agent, with the permission that a tool of a foreign server needs. */
export function createGhostCaller(deps: GhostCallerDeps) {
  const {
    calls,
    consent,
    files,
    openDeposit,
    ensureSetup,
    describeNamedFiles,
    showMedia,
    isPathAllowed,
    toolUses,
    find,
    review,
    note,
  } = deps
  const { captureOwner, rightsOf } = consent
  /** By plug-in. What the user always allows goes no further than what was installed then. */
  const consents = new Map<string, { readonly revision: string; readonly ask: ToolConsent }>()

  // Holds one consent for each plug-in key, that of the revision last asked about. When the
  // revision goes from `first` to `second` a new consent replaces the old one, and with it goes
  // what the user had always allowed. Going back to `first` would start anew too.
  function consentFor({ key, revision }: InstalledGhost): ToolConsent {
    const made = consents.get(key)
    if (made?.revision === revision) return made.ask
    const ask = createToolConsent(consent, { reviewer: { review, note } })
    consents.set(key, { revision, ask })
    return ask
  }

  return async (
    call: CallArgs,
    caller: ToolCaller,
    signal: AbortSignal,
    meta?: Readonly<Record<string, unknown>>,
  ): Promise<ToolResult> => {
    const { ghost_id, namespace, tool, args, attachments = [], save_dir } = call
    const { sessionId } = caller
    const found = find(caller, ghost_id, namespace)
    if (!found.ok) return errorPayload(found.errorCode, found.message)
    const { ghost } = found
    const { id, tools = [], card } = ghost.manifest
    // Comes before the question, so a misspelt tool costs the user nothing and the agent learns
    // which ones there are.
    if (!tools.some(({ name }) => name === tool)) {
      return errorPayload('TOOL_NOT_FOUND', toolNotFoundMessage(id, tool, tools))
    }
    // Only looks the files up. They are handed over further down, once the user has agreed.
    const handed = await findAttachments(attachments, caller, rightsOf)
    const folder = save_dir === undefined ? undefined : await findSaveFolder(save_dir, caller, rightsOf)
    // Refused outright: for such a place the user isn't even asked.
    if (folder && !isPathAllowed(folder.path)) return errorPayload('PATH_NOT_ALLOWED', 'Nothing may be saved there.')

    // This is what the user reads and what a standing permission is tied to. A tool `call_tool` of
    // `weather` with `name: 'read'` is asked about as `mcp__weather__read`, so a yes to reading
    // doesn't cover `mcp__weather__write`. The folder is shown resolved, so that "." reads as the
    // real place, and absent extras leave no empty field.
    const act = {
      toolName: `mcp__${id}__${operationOf(tool, args)}`,
      input: { ...args, ...(attachments.length && { attachments }), ...(folder && { save_dir: folder.path }) },
    }
    // What lies outside the session's folder, or where programs keep their settings, is asked about each time.
    const refusal = await consentFor(ghost)(
      caller,
      { ...act, ...((handed.isOutside || folder?.isSpecial) && { rules: [] }) },
      signal,
    )
    if (refusal) return errorPayload(refusal.code, refusal.message)
    // A yes given for revision `second` must not run `third`. As the revisions are equal from here
    // on, the code below can go on with the first `ghost`.
    const now = find(caller, ghost_id, namespace)
    if (!now.ok || now.ghost.revision !== ghost.revision) {
      return errorPayload('GHOST_CHANGED', 'The plug-in was changed meanwhile. Look at ghost_list and try again.')
    }

    // After the consent, so that nobody is asked to set up a plug-in for a call they then deny.
    const setUp = await ensureSetup(ghost, { sessionId, signal })
    if (!setUp.ok) return errorPayload(setUp.errorCode, setUp.message)

    // Grants are written only now; a call that was refused or overtaken leaves none behind.
    await grantNamedMedia(ghost.key, args, sessionId, captureOwner)
    const media = await handOver(ghost.key, handed.found, sessionId, { files, captureOwner })
    // Bounds the time for which the folder is open to the plug-in: it is aborted when the call
    // settles.
    const ended = new AbortController()
    const token = folder && (await openDeposit(ghost.key, folder.path, ended.signal))
    // Only a card has to know where in the conversation it belongs.
    const toolUseId = card && (await toolUses.idOf(sessionId, { ...call }, meta))
    // The plug-in gets a token and not the folder as `save_dir`. `attachments` and `save_deposit`
    // are spread after the agent's arguments, so where they exist they replace fields of the same
    // name.
    const calling = calls.callGhostTool({
      ghostKey: ghost.key,
      tool,
      args: { ...args, ...(media.length && { attachments: media }), ...(token && { save_deposit: { token } }) },
      ...(sessionId && { sessionId }),
      ...(toolUseId && { toolUseId }),
      signal,
    })
    // `finally` closes the folder whether the call answers or throws, and passes the outcome on
    // unchanged.
    const outcome = await calling.finally(() => ended.abort())
    if (!outcome.ok) return errorPayload(outcome.errorCode, outcome.message)
    const lifted = hoistMediaFields(outcome.result)
    const answer = okPayload({ ...lifted, result: outcome.result })
    const [said] = answer.content
    // Measured on the finished text, with the lifted fields in it. The tool has run by now, but
    // nothing of an answer that is too long gets shown in the conversation.
    const isTooLong = said?.type === 'text' && said.text.length > MAX_RESULT_CHARS
    if (isTooLong) return errorPayload('RESULT_TOO_LARGE', 'The answer is too long. Ask for less of it.')
    const shown = sessionId ? listShownMedia(lifted) : []
    if (sessionId && shown.length) await showMedia(ghost, sessionId, shown)
    // Added as a second part after the size check, so it doesn't count towards the limit and the
    // first part stays as it was.
    const named =
      sessionId && said?.type === 'text' && (await describeNamedFiles(said.text, { ghostKey: ghost.key, sessionId }))
    return named ? { ...answer, content: [...answer.content, { type: 'text', text: named }] } : answer
  }
}

async function findSaveFolder(wanted: string, caller: ToolCaller, rightsOf: ConsentDeps['rightsOf']) {
  const folder = realPath(path.resolve(caller.workingDir, wanted))
  // A failed `stat` counts like a file that is no folder: both are NOT_FOUND.
  if (!(await stat(folder).catch(() => undefined))?.isDirectory()) {
    throw refuse('NOT_FOUND', `There is no such folder: ${wanted}`)
  }
  // Both sides have their links resolved. Otherwise a working directory reached by a link would
  // make its own subfolders look as if they lay outside.
  const root = realPath(caller.workingDir)
  const isOutside = !isWithin(root, folder)
  if (isOutside) requireOwnTurn(caller, rightsOf)
  // The pattern finds a name that begins with a dot at any depth: `.claude` and `out/.git` are
  // special, `out/a.b` is not. The working directory itself gives an empty relative path and isn't
  // special either.
  return { path: folder, isSpecial: isOutside || /(?:^|[\\/])\./.test(path.relative(root, folder)) }
}
