/*
 * Runs agents that read earlier sessions and write skill proposals, and carries each run to its
 * end. A start stores the run and leaves the agent to write in the background; its answer, an
 * error, the time limit or a cancel all meet in one settling step, where the first to come counts.
 * The map of working runs decides which that is, while the database holds the state that survives
 * a restart. A stored proposal can be compared, revised, applied or discarded, and the user's
 * decisions wait in one queue. A recovery pass closes what was broken off.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import {
  isLearning,
  type LearnFailure,
  type LearnRun,
  type LearnRunKey,
  type LearnStatus,
  learningChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { OwnerWork } from '../../foundation/ownerWork'
import { isSkillFile } from '../package'
import { refusalOf, SkillError } from '../refusal'
import type { SkillFile } from '../skillFiles'
import { collectEvidence, readConversation } from './learningEvidence'
import { distillingPrompt, revisionPrompt, withoutMarks } from './learningPrompt'
import { LEARN_TIME_LIMIT_MS, MAX_MODEL_CHARS, MAX_REVIEW_AGE_MS, MAX_TOPIC_CHARS } from './limits'
import {
  compareProposal,
  mergeProposal,
  type Proposal,
  readProposal,
  readStoredProposal,
  seenOf,
  storedProposal,
} from './proposal'
import { findRun, listOpenRuns, type StoredRun, storeRun } from './runs'
import { parseTopic } from './topic'
import type { LearnerOptions, Learning, LearningOptions } from './types'

/** An agent that writes a proposal. */
interface Work {
  readonly owner: OwnerWork
  /** Before it began. A revision that fails leaves that. */
  stored: StoredRun
  readonly timeLimit: NodeJS.Timeout
}

/**
 * Learns skills from what was said in earlier sessions. An agent that can only read proposes one as a text; this is kept
 * beside the conversation, and becomes a skill when the user has seen it and agrees.
 */
export function createLearning(options: LearningOptions): Learning {
  const { userDataDir, captureOwner, host, records, library, learners, isShuttingDown } = options
  const log = options.logger ?? createLogger('learning')
  /** By run. Whatever ends a work takes it out first: what comes later counts for nothing. */
  const working = new Map<string, Work>()
  /** One decision after the other: none acts on what the one before has ended. */
  const inOrder = createWorkQueue()
  const reader: Pick<LearningOptions, 'search' | 'tell'> = {
    tell: options.tell,
    async search(...wanted) {
      try {
        return await options.search(...wanted)
      } catch (error) {
        log.warn('evidence search failed (continuing without evidence)', { error })
        return []
      }
    },
  }

  const isWritingNew = () => [...working.values()].some(({ stored }) => !stored.run.isRevising)

  async function start(sessionId: string, said: string) {
    const topic = parseTopic(said.slice(0, MAX_TOPIC_CHARS))
    const owner = captureOwner()
    const source = await records.readCreateOptions(sessionId)
    if (!source) return throwIpcError('NOT_FOUND', `there is no session ${sessionId}`)
    const isEmpty = !topic.text && !topic.published && (await readConversation(options, owner, sessionId)).length === 0
    if (isEmpty) return 'nothing-said'
    // From this check until begin has put the work in the map nothing is awaited, so two calls at
    // once cannot both pass. An await in between would let them.
    if (isWritingNew()) return 'busy'
    const run = newRun(sessionId)
    const work = begin(owner, { run, content: '' })
    const { agentKind, model, providerId = null, effort, fastMode = false } = source
    const learner: LearnerOptions = {
      // Nothing of a project: whatever that brings along stays out.
      ...{ id: run.sessionId, workingDir: path.join(userDataDir, 'skills', 'learning') },
      ...{ agentKind, model, providerId, effort, fastMode, permissionMode: 'ask', reviewMode: true },
    }
    try {
      // First: the next start of the app finds by it what a crash leaves.
      await learners.add(owner.db, sessionId, learner)
      await storeRun(owner, work.stored)
    } catch (error) {
      // Left in the map, the work would answer busy to later starts until its time limit.
      abandon(work)
      throw error
    }
    // Not awaited: the caller hears started once the run is stored, and the result comes later
    // through settle. The prompt is made inside write, so a failure while collecting evidence also
    // ends the run.
    void write(work, async () => {
      const { text, published } = topic
      const model = published && readTexts(await options.readPublished(published.name, published.scope))
      // The keys of its head stand in every skill, and say nothing of what it is about.
      const said = model?.[0]?.text.replace(/^[\w-]+:/gm, '') ?? ''
      // Words of the user win; otherwise the hub skill's name and text are the topic to search
      // for. A head line such as "description: Sorts files" has by now become just "Sorts files".
      const about = text || (published ? `${published.name} ${said}` : '')
      const evidence = await collectEvidence(reader, owner, { sessionId, topic: about })
      await note(work, { status: 'distilling' })
      return distillingPrompt({ topic: text, model, evidence, skills: await library.list() })
    })
    return 'started'
  }

  function begin(owner: OwnerWork, stored: StoredRun): Work {
    // Uses the run as it was handed to begin. A revision that takes too long thus goes back to
    // awaiting-review with its former proposal, while a new run ends as failed.
    const tooLong = () => void settle(work, failed(stored.run, 'timed-out'))
    const work = { owner, stored, timeLimit: setTimeout(tooLong, LEARN_TIME_LIMIT_MS).unref() }
    working.set(stored.run.runId, work)
    return work
  }

  // Compares the work itself and not just the run id, because a revision works under the id of the
  // run it revises. A late answer from a cancelled revision must not end the one begun after it.
  const isGoingOn = (work: Work) => working.get(work.stored.run.runId) === work

  /** False when the work has ended already. */
  function abandon(work: Work): boolean {
    clearTimeout(work.timeLimit)
    return isGoingOn(work) && working.delete(work.stored.run.runId)
  }

  async function note(work: Work, change: Partial<LearnRun>): Promise<void> {
    // Work that has ended is left alone, or a late status would overwrite its final one. The copy
    // in memory changes before the store is awaited, so a settle in the meantime starts from the
    // new state.
    if (!isGoingOn(work)) return
    work.stored = { ...work.stored, run: changed(work.stored.run, change) }
    await storeRun(work.owner, work.stored)
  }

  /** Has the agent write as the prompt says, and tells what came of it. */
  async function write(work: Work, makePrompt: () => Promise<string>): Promise<void> {
    const { run } = work.stored
    let answer: string
    try {
      const prompt = await makePrompt()
      const learner = await records.readCreateOptions(run.sessionId)
      if (!learner) throw new Error('the session for it is gone')
      await fs.mkdir(learner.workingDir, { recursive: true })
      const skills = await library.list()
      // Whoever ends the work closes the session that begins here.
      if (!isGoingOn(work)) return
      const extraDirs = [...new Set(skills.map(({ folder }) => path.dirname(folder)))]
      answer = withoutMarks(await options.ask({ ...learner, extraDirs, reviewMode: true }, prompt))
    } catch (error) {
      log.info('nothing was learned', { runId: run.runId, error })
      // A SkillError here is told as no-hub-skill without a detail; other errors keep their text.
      // If the work was ended from outside and its session fails because of that, the error lands
      // here too, and settle then does nothing.
      const isOfHub = error instanceof SkillError
      return settle(
        work,
        failed(run, isOfHub ? 'no-hub-skill' : 'agent-failed', isOfHub ? undefined : errorText(error)),
      )
    }
    try {
      const proposal = readProposal(answer)
      return settle(work, proposal ? proposed(proposal) : failed(run, 'nothing-found', answer))
    } catch (error) {
      return settle(work, failed(run, error instanceof SkillError ? 'no-skill' : 'failed', errorText(error)))
    }
  }

  /** The first end counts. */
  async function settle(work: Work, { proposal, ...change }: Outcome): Promise<void> {
    if (!abandon(work)) return
    const { owner, stored } = work
    // Else the sessions were closed from outside. What is open is told as broken off when the data is open again.
    if (isShuttingDown() || !owner.isCurrent()) return
    // Without a new proposal the stored content stays, which keeps the former proposal after a
    // failed or cancelled revision. For a new run it is the empty text.
    const content = proposal ? storedProposal(proposal) : stored.content
    await conclude(owner, { run: changed(stored.run, { ...change, isRevising: false }), content }).catch((error) =>
      log.warn('the end of a run is left for the next start', { runId: stored.run.runId, error }),
    )
  }

  /** Tells where the run stands now, and lets go of what it needs no more. */
  async function conclude(owner: OwnerWork, { run, content }: StoredRun): Promise<void> {
    const isOpen = run.status === 'awaiting-review'
    // Storing comes before closing and removing: if it throws, the learner has not been removed
    // and recover can still find it. The text is kept only while the run awaits review, whatever
    // the caller passes.
    const stands = await storeRun(owner, { run, content: isOpen ? content : '' })
    await host.closeSession(run.sessionId).catch((error) => log.warn('a learner was not closed', { error }))
    // A learner whose proposal awaits review stays, because a revision asks under the same session
    // id again.
    if (!isOpen || !stands) await learners.remove(owner.db, run.sessionId)
  }

  async function requireRun({ sessionId, runId }: LearnRunKey): Promise<StoredRun & { readonly owner: OwnerWork }> {
    const owner = captureOwner()
    const found = await findRun(owner.db, sessionId, runId)
    return found ? { ...found, owner } : throwIpcError('NOT_FOUND', `there is no run ${runId}`)
  }

  async function requireProposal(key: LearnRunKey) {
    const found = await requireRun(key)
    // A run under revision also has the status awaiting-review, so both fields must be checked.
    // Otherwise a proposal could be applied while its replacement is being written.
    const { status, isRevising } = found.run
    if (status !== 'awaiting-review' || isRevising) {
      throwIpcError('LEARN_INVALID_STATE', `run ${key.runId} is not awaiting review (${status})`)
    }
    return found
  }

  async function cancel(key: LearnRunKey): Promise<void> {
    const { run } = await requireRun(key)
    const work = working.get(run.runId)
    if (!work) throwIpcError('LEARN_INVALID_STATE', `run ${run.runId} is not cancellable (${run.status})`)
    // An empty change ends a revision with status and proposal as they were before; only a new run
    // becomes cancelled.
    await settle(work, work.stored.run.isRevising ? {} : { status: 'cancelled' })
  }

  async function getProposalDiff(key: LearnRunKey) {
    const { content } = await requireProposal(key)
    try {
      const proposal = readStoredProposal(content)
      return compareProposal(proposal, await library.read(proposal.name))
    } catch (error) {
      return refusalOf(error)
    }
  }

  async function apply(key: LearnRunKey, seen: string) {
    const { owner, run, content } = await requireProposal(key)
    const proposal = readStoredProposal(content)
    // The merge runs inside the library's own change, on the files just read there, so no other
    // change of the app comes between comparison and write. If the outcome differs from what the
    // user has seen, nothing is written and the run goes on awaiting review.
    const result = await library.replace(proposal.name, (installed) => {
      const next = mergeProposal(proposal, installed)
      if (seenOf(installed, next) !== seen) throw new SkillError('changed-here')
      return next
    })
    if (result.ok) await conclude(owner, { run: changed(run, { status: 'applied' }), content })
    return result
  }

  async function revise(key: LearnRunKey, wish: string): Promise<void> {
    const { owner, ...stored } = await requireProposal(key)
    // The old content goes into the work unchanged and is what a failure falls back to. Once note
    // has stored isRevising, a second revise or a discard is refused by requireProposal.
    const work = begin(owner, { ...stored, run: { ...stored.run, isRevising: true } })
    try {
      await note(work, { failure: null, detail: null })
    } catch (error) {
      abandon(work)
      throw error
    }
    void write(work, async () => revisionPrompt(wish, readStoredProposal(stored.content).files))
  }

  async function discard(key: LearnRunKey): Promise<void> {
    const { owner, run } = await requireProposal(key)
    await conclude(owner, { run: changed(run, { status: 'discarded' }), content: '' })
  }

  const stopServing = options.router.serve(learningChannels, {
    learn: {
      getProposalDiff: (_, key) => getProposalDiff(requireKey(key)),
      apply: (_, key, seen) => inOrder(() => apply(requireKey(key), requireString(seen, 'seen'))),
      revise: (_, key, wish) =>
        inOrder(() => revise(requireKey(key), requireString(wish, 'wish', { maxLength: MAX_TOPIC_CHARS }))),
      discard: (_, key) => inOrder(() => discard(requireKey(key))),
      cancel: (_, key) => inOrder(() => cancel(requireKey(key))),
    },
  })

  return {
    start,
    async endOf(sessionId) {
      const owner = captureOwner()
      for (const { learnerId, stored } of await listOpenRuns(owner.db, sessionId)) {
        const work = stored && working.get(stored.run.runId)
        // Taken out first, so the writer's own end finds nothing to settle. A run still being
        // written ends as cancelled, one that nobody was working on as discarded.
        if (work) abandon(work)
        if (!stored) await learners.remove(owner.db, learnerId)
        else
          await conclude(owner, { run: changed(stored.run, { status: work ? 'cancelled' : 'discarded' }), content: '' })
      }
    },
    async recover() {
      const owner = captureOwner()
      for (const { learnerId, stored } of await listOpenRuns(owner.db)) {
        if (stored && working.has(stored.run.runId)) continue
        // Null leaves a waiting proposal untouched. An empty object still leads to conclude, which
        // closes and removes the learner of a run that had already ended.
        const change = stored && afterBreak(stored.run)
        if (!stored) await learners.remove(owner.db, learnerId)
        else if (change) await conclude(owner, { ...stored, run: changed(stored.run, change) })
      }
    },
    dispose() {
      stopServing()
      // Nothing is stored here: the runs stay as last written, for recover to deal with later.
      for (const work of [...working.values()]) abandon(work)
    },
  }
}

type Outcome = Partial<LearnRun> & { readonly proposal?: Proposal }

/**
 * The age of a waiting proposal is counted from updatedAt, so a change made through here gives it
 * the full span again.
 */
const changed = (run: LearnRun, change: Partial<LearnRun>): LearnRun => ({ ...run, ...change, updatedAt: Date.now() })

function proposed(proposal: Proposal): Outcome {
  const { name: skillName, description } = proposal
  return { status: 'awaiting-review', skillName, description, failure: null, detail: null, proposal }
}

/** The proposal that was there before is still good. */
function failed({ isRevising }: LearnRun, failure: LearnFailure, said?: string): Outcome {
  const status: LearnStatus = isRevising ? 'awaiting-review' : 'failed'
  // Redacting comes before cutting, since a secret split by the limit might no longer be
  // recognised.
  return { status, failure, detail: said ? redactSensitiveText(said).slice(0, MAX_TOPIC_CHARS) : null }
}

/** The texts among the files of a skill, its instructions first, as far as an agent should read them. */
function readTexts(files: readonly SkillFile[]) {
  let room = MAX_MODEL_CHARS
  return files
    .toSorted((a, b) => Number(isSkillFile(b.path)) - Number(isSkillFile(a.path)))
    .flatMap(({ path, bytes }) => {
      const text = Buffer.from(bytes).toString('utf8')
      // A text that does not fit is left out whole, and shorter ones after it may still get in:
      // with room for 10, lengths 6, 5 and 4 give the first and the last. A NUL character counts
      // as the sign of a binary file.
      if (text.includes('\0') || text.length > room) return []
      room -= text.length
      return [{ path, text }]
    })
}

/** What has become of a run that nobody works on; nothing when it waits for the user as before. */
function afterBreak(run: LearnRun): Partial<LearnRun> | null {
  if (isLearning(run)) return { ...failed(run, 'interrupted'), isRevising: false }
  if (run.status !== 'awaiting-review') return {}
  return Date.now() - run.updatedAt > MAX_REVIEW_AGE_MS ? { status: 'expired' } : null
}

function newRun(originSessionId: string): LearnRun {
  const now = Date.now()
  return {
    ...{ version: 1, runId: randomUUID(), status: 'collecting', originSessionId, sessionId: randomUUID() },
    ...{ startedAt: now, updatedAt: now, skillName: null, description: null },
    ...{ isRevising: false, failure: null, detail: null },
  }
}

function requireKey(value: unknown): LearnRunKey {
  const { sessionId, runId } = requireObject(value, 'run')
  return { sessionId: requireString(sessionId, 'sessionId'), runId: requireString(runId, 'runId') }
}
