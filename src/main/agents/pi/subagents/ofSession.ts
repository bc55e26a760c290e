/*
 * Ties the subagents to the session that starts them. It answers PiSubagents from the session's
 * settings and its current process, and derives for each run the process request, the dialogs, the
 * permissions and the context from those of the session. The link and the settings are read at
 * each call, so a replaced process counts from then on.
 */
import type { Logger } from '../../../foundation/types'
import type { Emit } from '../../shared/emit'
import type { PendingInteractions } from '../../shared/pendingInteractions'
import type { ProcessLink } from '../../shared/processLink'
import type { OpenPi } from '../connection'
import { PiDialogs, type PiDialogsOptions } from '../dialogs'
import type { PiPermissions } from '../permissions'
import type { PiSettings } from '../settings'
import type { PiProcessEvents, PiProcessRequest } from '../startProcess'
import { PiSubagents, type PiSubagentsOptions } from '.'
import { mayUse, toolArgsOf } from './definitions'
import type { SubagentRecord, SubagentRecords } from './subagentRecords'
import type { SubagentRunOptions } from './subagentRun'

interface SubagentHost
  extends Pick<PiDialogsOptions, 'runContext' | 'text'>,
    Pick<PiSubagentsOptions, 'sessionId' | 'command' | 'isTurnRunning'> {
  readonly log: Pick<Logger, 'warn'>
  readonly link: ProcessLink<OpenPi>
  readonly settings: Pick<PiSettings, 'model' | 'providerId'>
  readonly emit: Emit
  readonly addToTurn: SubagentRunOptions['addToTurn']
  /** For what belongs to no turn. */
  readonly emitBeside: Emit
  readonly records: SubagentRecords
  /** The end of a turn settles none of these. */
  readonly interactions: PendingInteractions
  readonly permissions: PiPermissions
  readonly start: (request: SubagentProcess, events: PiProcessEvents) => Promise<OpenPi>
}

/**
 * The subagent part is required here, so that no process can be started through this type without
 * its own folder and tool arguments.
 */
type SubagentProcess = Pick<PiProcessRequest, 'model' | 'providerId' | 'piSessionId'> &
  Required<Pick<PiProcessRequest, 'subagent'>>

const PLANNING = 'The user is still planning: change nothing, and use commands only to look.'

export function subagentsOf(host: SubagentHost): PiSubagents {
  const { link, settings } = host
  // The spread comes first, so that the three functions below win over anything of the same name
  // in the host. It copies own properties once; getters are not followed later.
  return new PiSubagents({
    ...host,
    definitions: () => link.current?.definitions ?? [],
    // Without a name the session's model is taken; with one, the current process must know it. No
    // process or no match gives undefined, which PiSubagents turns into a complaint. The provider
    // stays the session's either way.
    chooseModel(name) {
      const { model, providerId } = settings
      const chosen = name ? link.current?.findModel(name) : model
      return chosen ? { model: chosen, providerId } : undefined
    },
    run: (record, isAwaited) => runOptionsOf(host, record, isAwaited),
  })
}

/** A subagent may do what its session may at that moment, and of that only what its definition allows. */
function runOptionsOf(
  host: SubagentHost,
  { id, model, providerId, definition }: SubagentRecord,
  isAwaited: boolean,
): Omit<SubagentRunOptions, 'record' | 'prompt' | 'log'> {
  const { log, text, records, interactions, permissions, runContext, start } = host
  const dialogs = new PiDialogs({
    log,
    text,
    interactions,
    permissions: {
      // The definition is asked before the session's permissions. With tools ['read'], a call of
      // bash is denied without a question to the user; without a definition, mayUse lets each call
      // through to the session's rules.
      answer: async (call, requestId) =>
        mayUse(call.toolName, definition)
          ? permissions.answer(call, requestId, interactions)
          : { behavior: 'deny', reason: 'This is not for you to do.' },
    },
    runContext() {
      const { isPlanning, sections } = runContext()
      const { plan_mode: _plan, your_part: _part, ...others } = sections
      const role = definition && { your_role: definition.instructions }
      // toolArgsOf takes the plan tool away, so the subagent is not put into planning itself; it
      // is told of the user's planning in a section instead.
      return { isPlanning: false, sections: { ...others, ...role, ...(isPlanning && { planning: PLANNING }) } }
    },
    onPlanApproved: () => {},
  })
  // Folder and pi session both go by the record's id, which a resumed subagent keeps, so it comes
  // back to its own.
  const subagent = { folder: records.folderOf(id), toolArgs: toolArgsOf(definition) }
  // A background run may outlast the turn that began it, so its events go beside the turns.
  return {
    emit: isAwaited ? host.emit : host.emitBeside,
    addToTurn: host.addToTurn,
    start: (events) => start({ model, providerId, piSessionId: id, subagent }, events),
    answerDialog: (request) => dialogs.answer(request),
    dismissDialog: (requestId) => interactions.dismiss(requestId, 'subagent_ended'),
  }
}
