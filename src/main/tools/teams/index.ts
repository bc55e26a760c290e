/*
 * Registers the tools by which a lead makes, directs and ends its workers, and the two by which a
 * worker turns to its lead. What a lead does goes through `asLead`: it checks the role of the
 * session, then asks for consent where that is needed, and runs the work inside `answer`, which
 * makes error payloads of exceptions. The tools for workers check the caller themselves and leave
 * it to `Teams` to find the lead.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { isIpcError } from '@marnu/maker-shared/ipcErrors'
import { MOST_WORKERS, type WorkerRequest } from '@marnu/maker-shared/teams'
import * as z from 'zod'
import { errorText } from '../../foundation/errorCode'
import type { Teams } from '../../teams'
import {
  type ConsentDeps,
  createToolConsent,
  errorPayload,
  okPayload,
  type ToolCaller,
  type ToolResult,
} from '../framework'
import type { HelperRegistry } from '../helper'
import { createWorkers } from './createWorkers'

/** Only that knows when the work for the lead is done. */
const ONLY_THE_WORKER = 'Only the worker itself reports to its lead. Tell your findings in your answer.'
/** Agents read it, and the Chinese descriptions below, in these words. */
const NO_LEAD = '当前 session 类型不支持作为 Lead。'
/**
 * Handlers hand this on as the agent wrote it, and `Teams` finds the worker by it.
 */
const worker = z.string().min(1).describe('Its worker_id, session_id or label.')
/**
 * Shared by `create_worker` and `create_workers`, so both take the same fields. A field added here
 * reaches `Teams` under its own name, through the rest in `toRequest`, unless it is renamed there.
 */
const newWorker = {
  label: z.string().optional().describe('By which you call it: at most 32 letters, digits, "-" and "_".'),
  role: z.string().optional().describe('What it is there for, such as "tester".'),
  task: z.string().min(1).describe('All that it needs to know. It has read nothing of this conversation.'),
  agent: z.enum(AGENT_KINDS).optional().describe('Yours, unless the user wants another one.'),
  model: z.string().optional(),
  own_worktree: z
    .boolean()
    .optional()
    .describe(
      'It works in a git worktree of its own, from your last commit on, on a branch that you merge afterwards.',
    ),
  computer: z
    .string()
    .min(1)
    .optional()
    .describe(
      'The computer_id or name of another computer of the user, from list_computers. The worker lives there, with the files and models of that one, and has nothing of your folder. The user is asked first.',
    ),
  folder: z
    .string()
    .min(1)
    .optional()
    .describe('With computer: one of its folders, from list_computers. Without it the worker gets an empty one.'),
}

type NewWorker = z.infer<z.ZodObject<typeof newWorker>>

/** The tools by which a session leads others, and by which these talk to it. */
export function addTeamTools(registry: HelperRegistry, teams: () => Promise<Teams>, consent: ConsentDeps): void {
  const askToLend = createToolConsent(consent)
  /** A worker elsewhere reaches files that its lead does not. */
  async function refuse(caller: ToolCaller, requests: readonly NewWorker[]): Promise<ToolResult | undefined> {
    // Asks one question after the other, and only for workers that name a computer. The first
    // refusal ends it. As this runs before any worker is made, one refused computer stops the
    // whole batch: of three workers, the two that would have been allowed are not made either.
    for (const { computer, folder, task } of requests) {
      if (!computer) continue
      const input = { computer, ...(folder && { folder }), task }
      // What is always allowed counts for this computer alone.
      const rules = [{ toolName: 'create_worker', ruleContent: computer }]
      // Nothing comes back when it is allowed. A refusal brings the code and the message that the
      // agent gets to read.
      const refusal = await askToLend(caller, { toolName: 'create_worker', input, rules })
      if (refusal) return errorPayload(refusal.code, refusal.message)
    }
    return undefined
  }

  /** Nothing of this is for sessions that the user has not made leads. */
  async function asLead(
    { sessionId }: ToolCaller,
    work: (all: Teams, leadSessionId: string) => Promise<Readonly<Record<string, unknown>>>,
    /** Answers why it may not be done. */
    askFirst?: () => Promise<ToolResult | undefined>,
  ): Promise<ToolResult> {
    if (!sessionId) return errorPayload('LEAD_NOT_SUPPORTED', NO_LEAD)
    const all = await teams()
    // Asked before `isLead`, so that a worker hears that this is up to its lead, and not that the
    // user could start a team here.
    if (await all.isWorker(sessionId)) {
      return errorPayload('WORKER_CANNOT_DISABLE', 'You are a worker yourself: only your lead can do this.')
    }
    if (!(await all.isLead(sessionId))) {
      return errorPayload('NOT_ENABLED', 'This session has no team. Only the user can start one, in the "Team" panel.')
    }
    // Consent comes last, so the user is not bothered for a session that may not lead anyway. A
    // refusal becomes the result and `work` is never called; undefined lets `??` go on to it.
    return (await askFirst?.()) ?? answer(() => work(all, sessionId))
  }

  registry.register({
    name: 'list_workers',
    category: 'team',
    description: 'Lists the workers of your team: who they are, and whether they work, are done or have failed.',
    inputShape: {},
    handler: (_, caller) =>
      asLead(caller, async (all, lead) => {
        // Here `worker` is the rest of the record and hides the schema of that name. `session` and
        // `computer` are taken out because only a few of their fields are passed on.
        const workers = (await all.list(lead)).map(({ id, session, computer, ...worker }) => {
          const { sessionId, role, label, status, focused, idleSince, worktreeBranch: branch } = worker
          const { agentKind: agent, model, effort } = session
          const about = { role, agent, model, effort, label, status, focused, idleSince, branch }
          // For a worker without a `computer` this is undefined, and both keys are absent from the
          // entry.
          const place = computer && { computer: computer.name, isReachable: computer.isReachable }
          return { workerId: id, sessionId, ...about, ...place }
        })
        return { workers, count: workers.length }
      }),
  })
  registry.register({
    name: 'create_worker',
    category: 'team',
    description:
      'Adds a worker to your team: a session of its own, in your folder and with your permissions, that begins with its task at once. When it is done, its answer comes to you as a message: end your turn rather than wait for it. Give workers parts of the work that do not touch the same files.',
    inputShape: newWorker,
    handler: (args, caller) =>
      asLead(
        caller,
        async (all, lead) => {
          const made = await all.createWorker(lead, toRequest(args))
          // Counted after the worker was made, so it is included. With a soft limit of 4, the
          // fifth worker brings the flag and the fourth doesn't. It is only a hint: the worker
          // stays.
          const isMany = (await all.list(lead)).length > all.limits().workerSoftLimit
          return {
            worker_id: made.id,
            session_id: made.sessionId,
            label: made.label,
            ...(made.worktreeBranch && { branch: made.worktreeBranch }),
            ...(isMany && { soft_limit_exceeded: true }),
          }
        },
        () => refuse(caller, [args]),
      ),
  })
  registry.register({
    name: 'create_workers',
    category: 'team',
    description:
      'Adds several workers at once, as create_worker does. Tells of each how it went, and in user_report what the user should hear.',
    inputShape: { workers: z.array(z.object(newWorker)).min(1).max(MOST_WORKERS) },
    // `refuse` goes through the whole batch before the first worker is made. Later failures stand
    // in the results of single workers, so the call itself still succeeds when some could not be
    // made.
    handler: ({ workers }, caller) =>
      asLead(
        caller,
        (all, lead) => createWorkers(all, lead, workers.map(toRequest)),
        () => refuse(caller, workers),
      ),
  })
  registry.register({
    name: 'list_computers',
    category: 'team',
    description:
      'Lists the other computers of the user on which workers of your team can live now, with the folders in which he works there.',
    inputShape: {},
    // The work needs no lead id, but `asLead` still keeps the list from sessions that lead no
    // team.
    handler: (_, caller) => asLead(caller, async (all) => ({ computers: await all.listComputers() })),
  })
  registry.register({
    name: 'switch_focus',
    category: 'team',
    description: 'Shows the user in the "Team" panel which worker you are dealing with now.',
    inputShape: {
      worker_id_or_label: z.string().min(1).describe('目标 worker 的 worker_id / session_id / label 任一, 用于定位'),
    },
    handler: ({ worker_id_or_label: reference }, caller) =>
      asLead(caller, async (all, lead) => {
        // The agent may have given a label or a session id. The answer holds the id of the worker
        // that was found.
        const { id } = await all.switchFocus(lead, reference)
        return { worker_id: id, instruction: 'Focused worker switched. The "Team" panel marks this worker now.' }
      }),
  })
  registry.register({
    name: 'send_to_worker',
    category: 'team',
    description:
      'Says something to a worker. One that works hears it at the next safe moment or after its turn, one that is idle wakes up. Its answer comes to you as a message.',
    inputShape: { worker_id: worker, message: z.string().min(1) },
    handler: ({ worker_id, message }, caller) =>
      asLead(caller, async (all, lead) => {
        const { worker: target, delivery } = await all.send(lead, worker_id, message)
        return { worker_id: target.id, delivery }
      }),
  })
  registry.register({
    name: 'get_worker_queue_status',
    category: 'team',
    description: 'Shows what waits for a worker that is busy.',
    inputShape: { worker_id: worker },
    handler: ({ worker_id }, caller) =>
      asLead(caller, async (all, lead) => {
        const { worker: target, waiting, queuePaused } = await all.queueOf(lead, worker_id)
        // `position` is the index in the queue and begins at 0. Messages of the user can wait here
        // too, so each tells its source. Its `queued_message_id` is what `cancel_queued_message`
        // takes.
        const messages = waiting.map(({ clientId, text, isOfLead }, position) => ({
          queued_message_id: clientId,
          position,
          source: isOfLead ? 'lead' : 'user',
          content: text,
        }))
        return { worker_id: target.id, status: target.status, queue_paused: queuePaused, messages }
      }),
  })
  registry.register({
    name: 'cancel_queued_message',
    category: 'team',
    description: 'Takes back a message of yours that still waits for a worker.',
    inputShape: {
      worker_id: worker,
      queued_message_id: z.string().min(1).describe('要撤回的排队消息 id(来自排队回传或 get_worker_queue_status)'),
    },
    handler: ({ worker_id, queued_message_id }, caller) =>
      asLead(caller, async (all, lead) => {
        // `takeBack` answers the outcome and not the worker, so the reference goes back as the
        // agent wrote it: a label stays a label.
        const cancelled = await all.takeBack(lead, worker_id, queued_message_id)
        return { worker_id, queued_message_id, cancelled }
      }),
  })
  registry.register({
    name: 'idle_worker',
    category: 'team',
    description: 'Ends the agent of a worker, to free memory. The worker stays; your next message wakes it.',
    inputShape: { worker_id: worker },
    handler: ({ worker_id }, caller) =>
      asLead(caller, async (all, lead) => {
        const { id } = await all.idleWorker(lead, worker_id, 'lead')
        return { worker_id: id, instruction: 'Worker is now idle. SDK 进程已关闭, 内存已释放。' }
      }),
  })
  registry.register({
    name: 'archive_worker',
    category: 'team',
    description: 'Stops a worker and archives its session. Only when its work is done and taken over.',
    inputShape: { worker_id: worker },
    handler: ({ worker_id }, caller) =>
      asLead(caller, async (all, lead) => {
        const { id } = await all.archiveWorker(lead, worker_id, 'lead')
        return { worker_id: id, instruction: 'Worker archived.' }
      }),
  })
  registry.register({
    name: 'end_team',
    category: 'team',
    description: 'Ends your team: all workers are stopped and archived.',
    inputShape: {},
    handler: (_, caller) =>
      asLead(caller, async (all, lead) => {
        // Awaited first, so the instruction goes out only when `end` has come through. An
        // exception becomes an error payload instead.
        await all.end(lead)
        return { instruction: 'Workflow ended. All workers have been archived.' }
      }),
  })
  registry.register({
    name: 'send_to_lead',
    category: 'team',
    description:
      'For workers of a team: says something to your lead before you are done, such as a question. Your last answer reaches it by itself.',
    inputShape: { message: z.string().min(1) },
    // `asLead` would turn the caller away, as it refuses workers. The session id alone doesn't
    // show whether a subagent is calling, so the flag is checked as well.
    handler: async ({ message }, { sessionId, isSubagent }) => {
      if (!sessionId) return errorPayload('NO_SESSION_CONTEXT', 'This call is bound to no session.')
      if (isSubagent) return errorPayload('NOT_THE_WORKER', ONLY_THE_WORKER)
      const all = await teams()
      // Whether this session is a worker at all is not checked here: an exception from `report`
      // reaches the agent as an error payload.
      return answer(async () => ({ delivery: await all.report(sessionId, message) }))
    },
  })
  registry.register({
    name: 'read_lead',
    category: 'team',
    description: 'For workers of a team: what your lead has said last, and whether it works just now.',
    inputShape: {},
    // `isSubagent` plays no part here, unlike in `send_to_lead`: reading reports nothing to the
    // lead.
    handler: async (_, { sessionId }) => {
      if (!sessionId) return errorPayload('NO_SESSION_CONTEXT', 'This call is bound to no session.')
      const all = await teams()
      return answer(() => all.readLead(sessionId))
    },
  })
}

/**
 * Renames the fields for `Teams` and leaves out the keys of what was not given. `{ task: 't',
 * computer: 'c1' }` becomes `{ task: 't', ownWorktree: false, deviceId: 'c1' }`. `deviceId` holds
 * what the agent wrote, which may be the name of a computer as well as its id.
 */
const toRequest = ({ agent, own_worktree: ownWorktree = false, computer, ...args }: NewWorker): WorkerRequest => ({
  ...args,
  ownWorktree,
  ...(computer && { deviceId: computer }),
  ...(agent && { agentKind: agent }),
})

/**
 * An IPC error keeps its own code, so the agent can tell a full team from other failures; anything
 * else is INTERNAL. The `await` has to stand inside the `try`, or a rejected promise would get
 * past the `catch`.
 */
async function answer(work: () => Promise<Readonly<Record<string, unknown>>>): Promise<ToolResult> {
  try {
    return okPayload(await work())
  } catch (error) {
    return errorPayload(isIpcError(error) ? error.code : 'INTERNAL', errorText(error))
  }
}
