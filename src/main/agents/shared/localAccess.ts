import os from 'node:os'
import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { PiPermissions, type PiToolCall, type ToolAnswer } from '../pi/permissions'
import type { AgentDeps, LocalAccess, LocalAccessOptions } from '../types'
import { FolderGate } from './folderGate'
import { FolderReader, unreadPrograms } from './folderReader'
import { findCanonicalGitRoot } from './folderRoots'
import { findGitPrograms, type GitPrograms, gitVariables } from './gitPrograms'
import { PendingInteractions } from './pendingInteractions'

type Deps = Pick<AgentDeps, 'environment' | 'networkEnvironment' | 'folderTrust' | 'reviewPermission' | 'noteReviewed'>

/** Judges an agent that runs elsewhere by the rules of pi, which asks the app before each of its tools as well. */
export function openLocalAccess(deps: Deps, options: LocalAccessOptions): LocalAccess {
  const { sessionId, workingDir, log, onDismissed } = options
  const interactions = new PendingInteractions({ log, onDismissed })
  /** No change of the mode answers these. */
  const folderQuestions = new PendingInteractions({ log, onDismissed })
  const permissions = new PiPermissions({
    sessionId,
    interactions,
    rules: options.rules,
    trust: options.trust,
    review: deps.reviewPermission,
    note: deps.noteReviewed,
  })
  const folder = createGitGate(deps, workingDir)
  let opened: Promise<Readonly<Record<string, string>>> | undefined

  return {
    setResolver(resolver) {
      interactions.setResolver(resolver)
      folderQuestions.setResolver(resolver)
    },
    decide: (call: PiToolCall, requestId: string): Promise<ToolAnswer> => permissions.answer(call, requestId),
    ask: (request) => interactions.ask(request),
    withdraw: (requestId, reason = 'server_request_resolved') => interactions.dismiss(requestId, reason),
    changeMode(mode) {
      // It was allowed under the old one.
      permissions.forgetGrants()
      interactions.changeMode(mode)
    },
    dismissAll(reason) {
      interactions.dismissAll('deny', reason)
      folderQuestions.dismissAll('deny', reason)
    },
    async commandEnvironment() {
      opened ??= folder((request) => folderQuestions.ask(request)).finally(() => {
        // What lies there can be something else with the next command.
        opened = undefined
      })
      const [environment, network, git] = await Promise.all([deps.environment(), deps.networkEnvironment(), opened])
      return { ...environment, ...network, ...git }
    },
  }
}

/** Asks before git runs what the repository names, and else keeps it from that. */
function createGitGate({ folderTrust: trust }: Deps, workingDir: string) {
  const folder = realPath(path.resolve(workingDir))
  const root = findCanonicalGitRoot(folder) ?? folder
  const nameOf = (file: string) => path.relative(folder, file) || file
  const gate = new FolderGate<{ readonly git: GitPrograms } & ReturnType<typeof read>>({ workingDir, trust, read })
  function read() {
    const reader = new FolderReader()
    const git = findGitPrograms(reader, folder, realPath(os.homedir()))
    const programs = [...git.programs, ...unreadPrograms(reader, nameOf)]
    // Other agents remember their own answers for the same folder. What git runs is the same for all.
    return { root: path.join(root, '.git'), otherRoots: [root], programs, hasUnread: reader.unread.length > 0, git }
  }
  return async (ask: (request: InteractionRequest) => Promise<InteractionDecision>) => {
    const { isTrusted, git } = await gate.open(ask)
    return isTrusted ? {} : gitVariables(git.without, {})
  }
}
