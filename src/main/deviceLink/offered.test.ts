import { type Channel, type ChannelTree, hostChannels, isChannel } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { createOneWindow } from './testing/linkedComputer'

/**
 * All that reaches this computer, or leaves it, over the line of linked devices. Before a line comes in here: what does its
 * handler trust? A window or dialog of its caller, a path that means another computer, or a secret in the answer don't belong
 * here, and a request that comes twice must do no more than once.
 */
const REQUESTS = {
  /**
   * Besides, guests ask them about the one session into which they were let. Each has its form for them in
   * `sharedTasks/guestView.ts`, and its handler knows that a guest can be everybody.
   */
  guests: `
    local-db:messages:get-many local-db:messages:list local-db:sessions:get maker:input:drop
    maker:input:get-projection maker:input:update-content maker:list-pending-interactions maker:resolve-interaction
    maker:send maker:stop-turn`,
  /** Guests get of these what belongs to their session. */
  listsForGuests: `agent-island:read-session-snapshots local-db:sessions:list maker:list-active`,
  sessions: `
    notification:clear-session-attention local-db:conversations:find local-db:conversations:search local-db:messages:dismiss-error
    local-db:sessions:error-tail-pending local-db:sessions:get-many local-db:sessions:rename
    local-db:sessions:set-pinned local-db:sessions:set-status local-db:task-tags:execute
    maker:create-session
    shared-tasks:end shared-tasks:invite shared-tasks:read shared-tasks:remove-guest
    history:delete-message history:fork history:preview-rewind history:rewind`,
  /** What an agent has noted in a session is read, corrected and taken back where that is looked at. */
  notes: `memory:read memory:save memory:undo`,
  dictation: `voice-input:dictionary:receive voice:transcribe`,
  agentsOfOthers: `
    device-agents:close device-agents:open device-agents:read device-agents:stop device-agents:write
    device-models:close device-models:open device-models:read device-models:write`,
  turns: `
    maker:compact maker:stop-agent-task maker:stop-session-background-tasks
    maker:input:clear-error maker:input:move maker:input:resume maker:input:retry-last-error
    maker:input:set-edit-lock maker:input:set-held maker:input:steer
    maker:background-task:output-tail maker:subagents:get maker:subagents:list maker:subagents:resume
    maker:goal:clear maker:goal:get-status maker:goal:pause maker:goal:resume maker:goal:set maker:goal:update
    review-runs:start review-runs:stop`,
  settingsOfSessions: `
    maker:agent-switch:get maker:agent-switch:plan maker:set-extra-dirs maker:set-session-settings
    maker:set-writable-dirs`,
  moves: `
    session-moves:arrival:look session-moves:arrival:put session-moves:arrival:settle session-moves:arrival:take
    session-moves:cancel session-moves:list session-moves:look session-moves:start`,
  composer: `
    chat-attachment:cleanup chat-attachment:stage image-cache:from-buffer maker:at-context:list
    maker:list-slash-commands maker:predict-prompt maker:renew-title maker:summarize-session`,
  teams: `
    local-db:orca-workflows:get-by-lead local-db:orca-workflows:get-by-worker-session
    local-db:orca-workflows:list-workers-by-lead maker:collaboration-settings:get maker:team:end maker:team:start
    maker:worker:archive maker:worker:create maker:worker:idle`,
  /** Only the computer of a worker's lead is heard. */
  leadsElsewhere: `
    maker:lead-elsewhere:follow maker:lead-elsewhere:release maker:lead-elsewhere:sleep maker:lead-elsewhere:tell
    maker:worker:open-for-lead`,
  whatThisComputerHas: `
    maker:agent:binary-version maker:agent:get-status maker:agent:install maker:get-capabilities maker:git-safety:get
    maker:list-available-agents maker:provider:list spending:read-sessions`,
  files: `
    file-browser:create-file file-browser:create-folder file-browser:list-all-files file-browser:list-dir
    file-browser:read-file file-browser:read-sheet file-browser:remove-entry file-browser:rename-entry
    file-browser:stat file-browser:write-file fs:list-dir fs:mkdir-p fs:stat-path
    local-db:recent-workdirs:list local-db:recent-workdirs:remove text-file:read-preview
    workspace:resolve-path workspace:resolve-path-batch`,
  /** Files that go from one computer to another. Guests get none. */
  transfers: `
    device-parts:close device-parts:connect device-parts:create device-parts:deliver device-parts:keep
    device-parts:open device-parts:read device-parts:write`,
  /** Only devices that the user has let in see the screen, and a strip above all windows names them. */
  screen: `device-link:remote-desktop:v1`,
  changes: `
    branches:checkouts branches:join review:branch-commits review:branch-diff review:commit review:commit-diff
    review:data review:discard-loss review:file-diff review:image-preview review:markdown-preview review:push
    review:stage-files review:stage-hunk savepoints:preview savepoints:return-to turn-changes:details
    turn-changes:list turn-changes:reapply turn-changes:revert worktree:create worktree:detect-cwd
    worktree:discard-precreated worktree:hand-over worktree:list-branches worktree:move-session
    worktree:prepare-session worktree:suggest-name`,
}

const PUSHES = {
  guests: `
    agent-island:session-snapshots local-db:messages:created local-db:messages:deleted local-db:sessions:patched
    maker:event maker:input:projection maker:interaction-dismissed maker:interaction-request`,
  /** Whoever follows the list of sessions hears them, too. */
  sessions: `
    agent-island:session-snapshots local-db:sessions:created local-db:sessions:patched local-db:task-tags:changed
    maker:agent:status-changed maker:agents:changed
    maker:input:projection maker:interaction-dismissed maker:interaction-request maker:provider:changed
    session-moves:changed`,
  session: `
    local-db:sessions:patched maker:agent-switch:changed maker:command-notice maker:goal:status-changed
    maker:orca:worker-changed maker:subagents:runs-changed maker:turn-change-set:updated review-runs:step
    savepoints:returned shared-tasks:changed spending:changed worktree:create-progress`,
}

const wordsOf = (...texts: readonly string[]) => [...new Set(texts.join(' ').trim().split(/\s+/))].sort()
const allOf = (tree: ChannelTree): Channel[] =>
  Object.values(tree).flatMap((node) => (isChannel(node) ? node : allOf(node)))
const channels = allOf(hostChannels)
const namesOf = (wanted: (channel: Channel) => boolean) =>
  channels
    .filter(wanted)
    .map(({ name }) => name)
    .sort()

test('other computers ask and hear what is named here, and nothing else', () => {
  expect(namesOf(({ kind, callers }) => kind !== 'push' && callers !== 'app')).toEqual(
    wordsOf(...Object.values(REQUESTS)),
  )
  expect(namesOf(({ kind, callers }) => kind === 'push' && callers !== 'app')).toEqual(
    wordsOf(...Object.values(PUSHES)),
  )
  expect(namesOf((channel) => channel.kind === 'push' && channel.topics.includes('sessions'))).toEqual(
    wordsOf(PUSHES.sessions),
  )
  expect(namesOf(({ kind, callers }) => kind === 'request' && callers === 'app-or-guest')).toEqual(
    wordsOf(REQUESTS.guests, REQUESTS.listsForGuests),
  )
  expect(namesOf(({ kind, callers }) => kind === 'push' && callers === 'app-or-guest')).toEqual(wordsOf(PUSHES.guests))
})

test('each request is refused to whom it is not offered, and guests to any session but their own', () => {
  const { router } = createOneWindow()
  const mayAsk = (who: object, name: string, ...args: unknown[]) => {
    try {
      router.dispatch({ deviceId: 'phone', ...who } as Parameters<typeof router.dispatch>[0], name, args)
    } catch (error) {
      return !String(error).includes('DEVICE_LINK_CHANNEL_NOT_ALLOWED')
    }
    return true
  }
  const guest = { kind: 'guest', sessionId: 's1' }
  const asked = (who: object, ...args: unknown[]) => namesOf(({ name }) => mayAsk(who, name, ...args))
  expect(asked({ kind: 'device' })).toEqual(wordsOf(...Object.values(REQUESTS)))
  const lists = wordsOf(REQUESTS.listsForGuests)
  expect(asked(guest, 's1')).toEqual(wordsOf(REQUESTS.guests, REQUESTS.listsForGuests))
  expect([asked(guest, 's2'), asked(guest)]).toEqual([lists, lists])
})
