/*
 * Builds the "/learn" command and the service behind it, which lets a reviewer session read
 * earlier conversations and write a skill. The command, the learning channels and the care for
 * open runs all go through one on-demand loader. Outside of the command, two events reach it: a
 * deleted session ends its run, and an opened owner has runs recovered that were still open.
 */
import { desktopCommandChannels, learningChannels } from '@marnu/maker-shared/channels'
import type { DesktopCommand } from '../sessions/desktopCommands'
import type { Skills } from '../skills'
import { hasOpenRuns } from '../skills/learning/runs'
import type { Learning } from '../skills/learning/types'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, whenThere } from './onDemand'
import type { Sessions } from './sessions'

/**
 * Limits one search of the learner, archived sessions included.
 */
const MAX_FOUND = 20

/** "/learn …" makes a skill of earlier sessions. It loads with the first one, or when one is open. */
export function connectLearning(
  core: Core,
  { captureOwner }: Data,
  { records, sessionHost }: Sessions,
  skills: () => Promise<Skills>,
): DesktopCommand {
  const { userDataDir, accounts, router, texts, quit, log } = core
  const load = async () => {
    const [{ createLearning }, { askReviewer }, rows, { searchConversations }, { readToldMessages }, handoff] =
      await Promise.all([
        import('../skills/learning'),
        import('../workspace/reviewRuns/runReviewer'),
        import('../workspace/reviewRuns/reviewerRows'),
        import('../sessions/requests/searchConversations'),
        import('../sessions/agentSwitch/switchRows'),
        import('../sessions/agentSwitch/handoff/handedConversation'),
      ])
    return createLearning({
      userDataDir,
      captureOwner,
      router,
      host: sessionHost,
      records: records.inputRecords,
      library: (await skills()).library,
      readPublished: async (name, scope) => (await skills()).readPublished(name, scope),
      ask: (options, prompt) => askReviewer(sessionHost, options, prompt, () => {}),
      learners: {
        // Stores the learner's session with the one it came from and marks it 'learn', apart from
        // the rows that help writes with 'help'.
        add: (db, originSessionId, options) => rows.addReviewerSession(db, originSessionId, options, 'learn'),
        remove: rows.removeReviewerSession,
      },
      async search(owner, query) {
        const { results } = await searchConversations(owner, { query, limit: MAX_FOUND, includeArchived: true })
        return results.map(({ session }) => ({ sessionId: session.id, title: session.title ?? '' }))
      },
      async tell(owner, sessionId) {
        // Reads up to the moment of the call, so what is written to the session afterwards isn't
        // part of the told conversation.
        const messages = await readToldMessages(owner, sessionId, { after: -1, until: Date.now() })
        return handoff.tellConversation(messages, () => undefined)
      },
      isShuttingDown: quit.isShuttingDown,
    })
  }
  const learning = createOnDemand(core)('learning', learningChannels, load, { ofOwner: true })
  // Asks for open runs before it turns to the loader. Failures end in the log, so both callers
  // below can drop the promise.
  const withOpenRuns = (act: (learning: Learning) => unknown) =>
    whenThere(() => hasOpenRuns(captureOwner()), learning, act).catch((error) =>
      log.warn('open runs of learning were left as they are', error),
    )
  records.onStatusChanged(({ id, status }) => {
    if (status === 'deleted') void withOpenRuns((runs) => runs.endOf(id))
  })
  accounts.onOwnerOpened(() => void withOpenRuns((runs) => runs.recover()))
  return {
    name: 'learn',
    // Looked up at each call, so the description follows a change of language.
    description: () => texts.t('learn.command'),
    async execute({ sessionId, args }) {
      // Surrounding blanks don't count: "  deploy steps " starts with "deploy steps".
      const outcome = await (await learning()).start(sessionId, args.trim())
      if (outcome === 'started') return
      // Any outcome other than started or busy shows how the command is used.
      const text = texts.t(outcome === 'busy' ? 'learn.busy' : 'learn.usage')
      captureOwner().push(desktopCommandChannels.maker.onCommandNotice, { sessionId, text })
    },
  }
}
