/*
 * Runs the bots of chat apps and returns the two functions by which sessions and scheduled runs
 * tell chats their news. One on-demand loader, im, stands behind the channels, the tools, the
 * start after an owner is opened and the news, so all of them reach the same service. Since
 * awaiting im loads it, the paths that run without a request from the user look at the names of
 * the stored secrets first. The helpers further down give the service its model choices, the last
 * used agent and a place for received files.
 */
import path from 'node:path'
import { type AgentKind, fromStoredAgentKind, type StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { imChannels } from '@marnu/maker-shared/channels'
import type { ListedModel } from '@marnu/model-providers/selectableModels'
import type { SecretIo } from '../accounts'
import { createLogger } from '../foundation/logger'
import type { ImHost, ImOptions, RunNews, SessionNews } from '../im'
import { AGENT_NAMES } from '../sessions/agentSwitch/knownAgentNames'
import { newSessionDefaults } from '../sessions/newSessionDefaults'
import { readAnswer, readLastAnswer, readWritten } from '../sessions/rows/said'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, loadOnce } from './onDemand'
import { findModels, type SessionChoices } from './sessionChoices'
import type { Sessions } from './sessions'

/** Who tells chats of sessions and scheduled runs. */
export interface ChatNotices {
  ofSessions(news: readonly SessionNews[]): void
  ofRun(news: RunNews): void
}

/** Bots of chat apps. They connect once the window is shown, where the user has set one up. */
export function connectIm(
  core: Core,
  data: Data,
  sessions: Sessions,
  choices: SessionChoices,
  lookWhatIsInUse: () => Promise<void>,
): ChatNotices {
  const { accounts, network, readySteps, shell, quit, userDataDir, log } = core
  const { captureOwner, media, workspaceFiles } = data
  const { records, sessionHost, tools, rightsOf } = sessions
  const im = createOnDemand(core)(
    'chat apps',
    imChannels,
    async () => {
      const { createIm } = await import('../im')
      return createIm({
        ...chatParts(core, data, sessions, lookWhatIsInUse),
        network,
        connectors: {
          // Each connector is imported by its own function, so a user with one bot does not load
          // the libraries of the other apps.
          telegram: async () => (await import('../im/telegram')).createTelegramConnector,
          discord: async () => (await import('../im/discord')).createDiscordConnector,
          feishu: async () => (await import('../im/feishu')).createFeishuConnector,
          dingtalk: async () => (await import('../im/dingtalk')).createDingTalkConnector,
          wecom: async () => (await import('../im/wecom')).createWecomConnector,
          async wechat() {
            const { createWechatConnector, decodeVoice, readPolicySource } = await import('../im/wechat')
            // Without a source the spread below adds nothing, and the connector gets no policy key
            // at all instead of an undefined one.
            const source = readPolicySource(process.env.TOVRA_WECHAT_POLICY)
            const more = {
              db: captureOwner().db,
              appVersion: shell.facts.version,
              deleteFile: (file: string) => workspaceFiles.removeAttachments([file]),
              decodeVoice: (clip: Uint8Array) => decodeVoice(shell.paths.workers, clip),
              ...(source && { policy: { source, cachePath: path.join(userDataDir, 'wechat-policy.json') } }),
            }
            return (host, events) => createWechatConnector({ ...host, ...more }, events)
          },
        },
        secrets: accounts.secrets,
        onWake: (listener) => shell.power.on('resume', listener),
        readLastAnswer: (sessionId) => readLastAnswer(captureOwner().db, sessionId),
        readWritten: (sessionId, clientId) => readWritten(captureOwner().db, sessionId, clientId),
        choices: choicesInChats(choices, sessionHost, records),
        // Effort is null when nothing was chosen, or when the choice names none. The models on
        // offer are read at each call, so a provider added since the bots started counts too.
        findModel: (agentKind, chosen) =>
          newSessionDefaults(
            captureOwner().db,
            { agentKind, effort: chosen?.effort ?? null },
            records.modelsOnOffer.call(),
            chosen,
          ),
        lastAgent: () => lastAgent(captureOwner),
        // The picture module is imported with the first answer that needs it. The owner is
        // captured after that import, so it is the one present when the files are gathered.
        async mediaOf({ sessionId, clientId }, places, isPublic) {
          const { filesOfAnswer } = await import('../media/answerPictures/sentFiles')
          const deps = { files: media.files, stage: workspaceFiles.stage }
          return filesOfAnswer(captureOwner(), deps, { sessionId, clientId, places, isPublic })
        },
        discard: workspaceFiles.removeAttachments,
      })
    },
    { ofOwner: true },
  )
  const groupHistoryTools = loadOnce(async () => {
    const { createGroupHistoryTools } = await import('../im/groups/historyTools')
    const laneOf = async (sessionId: string) => (await im()).laneOf(sessionId)
    return createGroupHistoryTools({ captureOwner, laneOf, rightsOf })
  })
  // Whoever has no bot is in no group.
  tools.addSource(async () => (hasChatBots(accounts.secrets) ? [await groupHistoryTools()] : []))
  // These tools belong to one session, so a request that names no session gets none, and im is not
  // loaded for it.
  tools.addSource(async ({ sessionId }) =>
    sessionId && hasChatBots(accounts.secrets) ? (await im()).toolsOf(sessionId) : [],
  )
  // Hangs on the opening of an owner, because the secrets and the database are the owner's. The
  // step goes through readySteps, so it also waits for the window when the owner is opened before
  // that.
  accounts.onOwnerOpened(() =>
    readySteps.add('chat apps', async () => {
      // An update restarts the app right away: its bots come with the next start.
      if (hasChatBots(accounts.secrets) && !quit.isShuttingDown()) await im()
    }),
  )
  const feishuTools = loadOnce(async () => {
    const { createFeishuTools } = await import('../im/feishu/sendMessageTool')
    const log = createLogger('mcp/marnu_feishu_bot')
    return createFeishuTools(async (text) => (await im()).tellOwner('feishu', text), log)
  })
  // Asks for one exact key, not for any bot: the tool writes to the owner, so it is offered only
  // where an owner is stored for this app. A user with only a Telegram bot doesn't get it.
  tools.addSource(async () => (accounts.secrets.list().includes('im_feishu_owner') ? [await feishuTools()] : []))
  // Returns at once and reports failures only to the log, so a chat that can't be reached never
  // holds up or breaks the session or run that has the news.
  const tell = (act: (chats: Awaited<ReturnType<typeof im>>) => Promise<void>) => {
    // Who has no chat app loads nothing for its news.
    if (!hasChatBots(accounts.secrets)) return
    im()
      .then(act)
      .catch((error) => log.warn('a chat was not told', error))
  }
  return {
    ofSessions: (news) => tell((chats) => chats.tellOfSessions(news)),
    ofRun: (news) => tell((chats) => chats.tellOfRun(news)),
  }
}

/** As a chat shows them. */
const choicesInChats = (
  { read, changeModel, changeRoute }: SessionChoices,
  sessionHost: Sessions['sessionHost'],
  records: Sessions['records'],
): ImOptions['choices'] => ({
  agentNames: AGENT_NAMES,
  listAgents: () => sessionHost.listAvailableAgents(),
  async read(sessionId) {
    // A session that can't be read gives undefined; the empty object lets the destructuring pass,
    // and the next line turns it into undefined for the chat.
    const { session, offers } = (await read(sessionId)) ?? {}
    if (!session || !offers) return undefined
    const { agentKind, model, providerId = null, permissionMode } = session
    // The modes are those of the session's own agent kind, so a chat can't offer one that this
    // agent doesn't list.
    const modes = sessionHost.getCapabilities(agentKind).permissionModes.map(({ id }) => id)
    return { agentKind, model, providerId, permissionMode, modes, models: offers.map(offered) }
  },
  findModels: async (sessionId, words) => findModels((await read(sessionId))?.offers ?? [], words).map(offered),
  changeModel,
  changeRoute,
  changeMode: (sessionId, permissionMode) => records.changeSettings(sessionId, { permissionMode }),
})

/**
 * Keeps three fields of a listed model and renames one: sourceProviderId becomes providerId, the
 * name that read uses for the session's own provider as well.
 */
export const offered = ({ id, name, sourceProviderId: providerId }: ListedModel) => ({ id, name, providerId })

/** What every way into a chat works with. All of it is the present owner's. */
export const chatParts = (
  { router, texts, ownerDir, userDataDir }: Core,
  data: Data,
  { records, coordinator, sessionHost }: Sessions,
  lookWhatIsInUse: () => Promise<void>,
) => ({
  ...{ captureOwner: data.captureOwner, router, records, coordinator, sessionHost, t: texts.t },
  inputRecords: records.inputRecords,
  dir: ownerDir() ?? userDataDir,
  // Drops the promise on purpose: setting up a bot need not wait until the record of what is in
  // use is renewed.
  onSetUp: () => void lookWhatIsInUse(),
  readAnswer: (sessionId: string, clientId: string) => readAnswer(data.captureOwner().db, sessionId, clientId),
  workingDirOf: (sessionId: string) => sessionHost.getSession(sessionId)?.workDir ?? null,
  // Goes from the session to the id of its provider and from there to the name. Undefined comes
  // back when the session is unknown or its provider is no longer among those on offer.
  async providerOf(sessionId: string) {
    const session = await records.inputRecords.readCreateOptions(sessionId)
    return records.modelsOnOffer.call().providers.find(({ id }) => id === session?.providerId)?.name
  },
  files: chatFiles(data),
})

/** The user has set one up. */
export const hasChatBots = (secrets: Pick<SecretIo, 'list'>): boolean =>
  secrets.list().some((key) => key.startsWith('im_'))

/** The one with which the user has last begun a session. */
export async function lastAgent(captureOwner: Data['captureOwner']): Promise<AgentKind> {
  // Only sessions begun on the desktop count. With one of those from 10:00 and one of another
  // source from 11:00, the agent of 10:00 is taken.
  const last = await captureOwner().db.queryOne<{ agentKind: StoredAgentKind }>(
    `SELECT agent_kind AS agentKind FROM sessions WHERE source = 'desktop' AND model <> ''
     ORDER BY created_at DESC LIMIT 1`,
  )
  // Stored kinds are translated before they leave; the fixed kind is for an owner without such a
  // session.
  return last ? fromStoredAgentKind(last.agentKind) : 'claude-code'
}

/** Files that come with messages of chats belong to the message, and go with its session. */
const chatFiles = ({ media, workspaceFiles }: Pick<Data, 'media' | 'workspaceFiles'>): ImHost['files'] => ({
  async stage({ fileName: name, buffer, mimeType = 'application/octet-stream' }) {
    // Four picture types are kept as media, and the whole type must match: image/png does, while
    // image/svg+xml goes on as a plain file. So does a file without a type, through the default
    // above.
    if (/^image\/(?:png|jpeg|gif|webp)$/.test(mimeType)) {
      const { url, path: absPath } = await media.keepAttached(buffer, mimeType)
      // What no message names is cleared away by itself.
      return { kind: 'image', absPath, url, mimeType, name, discard: async () => {} }
    }
    // A staged file has to be removed by whoever drops the message, so here discard does real
    // work, unlike for pictures.
    const { path: absPath } = await workspaceFiles.stage(name, buffer)
    return { kind: 'file', absPath, mimeType, name, discard: () => workspaceFiles.removeAttachments([absPath]) }
  },
})
