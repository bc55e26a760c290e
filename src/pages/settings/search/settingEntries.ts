/*
 * Holds the list of settings that can be found, each tied to a tab and named by text keys, not by
 * finished words. The list is put together once when the module loads: tabs whose title no row
 * carries come first as bare entries, then the rows. buildSettingsSearchIndex turns it into
 * searchable text and asks isVisible what to leave out, while useSettingTarget looks up an entry
 * by its title key to lead to it on the page. Conditions are functions of a context, so the list
 * stays constant while the answers of the host change.
 */
import { APP_SHORTCUT_DEFINITIONS } from '@marnu/maker-shared/appShortcuts'
import type { TextKey } from '@marnu/maker-shared/texts'
import { SETTINGS_SECTIONS, type SettingsTab } from '../sections'

/** What the place of a search decides about. */
export interface SettingsSearchContext {
  /**
   * Required, while the flags below may be left out. With 'darwin', for example, the rows for
   * notifications and the command pass, and those for the activation click and the apps do not.
   */
  readonly platform: 'darwin' | 'win32' | 'linux'
  /** The app knows a service that finds messages by their meaning. */
  readonly canSearchByMeaning?: boolean
  /** The makers of the app can be told something. */
  readonly canReport?: boolean
  /** The app knows where new versions are published. */
  readonly offersUpdates?: boolean
  /** The app knows a cloud where one can sign in. */
  readonly canSignIn?: boolean
  /** The cloud of this account has a relay for chats. */
  readonly hasRelay?: boolean
}

/** Something that can be found in the settings: a row, a group of rows or a whole tab. */
export interface SettingsSearchEntry {
  /**
   * An entry whose tab has no title in the map given to buildSettingsSearchIndex is dropped from
   * the index. SettingsSearch joins tab and titleKey into the key of a result, so the pair has to
   * be unique.
   */
  readonly tab: SettingsTab
  /** What it is called there, by which the page finds it. */
  readonly titleKey: TextKey
  /**
   * The group around the row. A query found in its name adds 300 to the score, and the result
   * shows the name beside the title unless both read the same. Without it the section is an empty
   * string and adds nothing.
   */
  readonly sectionKey?: TextKey
  /**
   * Searched in both languages but not shown in a result. A hit found only here leaves the score
   * at its base of 100, below any entry whose title, section or tab name holds the query.
   */
  readonly descriptionKey?: TextKey
  /**
   * Further texts to search, looked up in both languages, whereas aliases are taken as they stand.
   * Left out, it counts as an empty list.
   */
  readonly keywordKeys?: readonly TextKey[]
  /** Other words for it, in any language. */
  readonly aliases?: readonly string[]
  /**
   * Without it the entry is in every index. With it the entry is kept only if a context was given
   * and this returns true. It is asked again at each rebuild of the index, so it should depend on
   * nothing but the context: other changes would not cause a rebuild. useSettingTarget does not
   * ask it, so an address can still name an entry that the search hides.
   */
  readonly isVisible?: (context: SettingsSearchContext) => boolean
}

/**
 * Write title keys as single-quoted literals, because the test beside this file looks for them in
 * the source text and would report a key put together from parts. The order counts, since results
 * with equal scores keep it. Where a whole group depends on one flag, the map after inSection sets
 * isVisible on all its rows and would replace a condition of a single row. The list is built while
 * the module loads, so inSection and hasUpdates, which stand further down, must already be usable
 * then.
 */
const rows: readonly SettingsSearchEntry[] = [
  ...inSection('general', 'settings.general.appearance', [
    { titleKey: 'settings.general.language', aliases: ['locale', '语言', '語言', '言語', '언어'] },
    {
      titleKey: 'settings.general.theme',
      aliases: ['dark mode', 'light mode', 'colours', 'colors', '深色', '浅色', 'ダーク', '다크'],
    },
    {
      titleKey: 'settings.themes.own',
      descriptionKey: 'settings.themes.ownHint',
      aliases: ['vs code', 'obsidian', 'color scheme'],
    },
    { titleKey: 'settings.general.textSize', aliases: ['font size', 'zoom', '字体', '字號'] },
    { titleKey: 'settings.general.files', descriptionKey: 'settings.general.filesHint', aliases: ['links', 'editor'] },
    { titleKey: 'settings.general.links', aliases: ['browser', 'web', '网页', '網頁', 'ブラウザー', '브라우저'] },
  ]),
  ...inSection('general', 'smallModel.title', [
    { titleKey: 'smallModel.model', descriptionKey: 'smallModel.modelHint' },
    { titleKey: 'smallModel.predict', descriptionKey: 'smallModel.predictHint', aliases: ['autocomplete'] },
    { titleKey: 'smallModel.images', descriptionKey: 'smallModel.imagesHint', aliases: ['vision', 'pictures'] },
  ]),
  {
    tab: 'general',
    titleKey: 'storage.meaning.label',
    aliases: ['semantic', 'embedding'],
    // SettingsSearch passes false until the host has answered. The default covers a context
    // without the flag, where the value would be undefined instead of a boolean.
    isVisible: ({ canSearchByMeaning = false }) => canSearchByMeaning,
  },
  ...inSection('general', 'settings.general.notifications', [
    {
      titleKey: 'settings.general.notifyMe',
      descriptionKey: 'settings.general.notifyMeHint',
      // A context with darwin or linux passes, one with win32 does not. The platform is a required
      // field, so it needs no default as the flags do.
      isVisible: ({ platform }) => platform !== 'win32',
    },
  ]),
  ...inSection('general', 'settings.general.window', [
    { titleKey: 'settings.general.onClose', descriptionKey: 'settings.general.onCloseHint', aliases: ['quit', 'tray'] },
    {
      titleKey: 'settings.general.activationClick',
      descriptionKey: 'settings.general.activationClickHint',
      aliases: ['focus'],
      // Passes on win32 only. The row about closing, in the same section, has no condition, so a
      // search for the name of the section still finds that one on the other platforms.
      isVisible: ({ platform }) => platform === 'win32',
    },
  ]),
  ...inSection('general', 'systemIntegration.title', [
    { titleKey: 'systemIntegration.login', aliases: ['autostart', 'startup', 'boot'] },
    {
      titleKey: 'systemIntegration.apps',
      descriptionKey: 'systemIntegration.appsHint',
      aliases: ['file manager', 'open with', 'deep link'],
      // Narrower than the condition of the command row below: darwin gets that row but not this
      // one.
      isVisible: ({ platform }) => platform === 'linux',
    },
    {
      titleKey: 'systemIntegration.command',
      aliases: ['terminal', 'cli', 'shell', 'path'],
      // Together with the conditions above, this section gives three rows on linux, two on darwin
      // and only the login row on win32.
      isVisible: ({ platform }) => platform !== 'win32',
    },
  ]),
  ...inSection('account', 'account.title', [
    {
      titleKey: 'account.title',
      aliases: ['sign in', 'log in', 'profile', 'avatar', '登录', '登入', 'サインイン', '로그인'],
    },
    { titleKey: 'account.saved', descriptionKey: 'account.savedHint', aliases: ['switch'] },
    { titleKey: 'account.billingMail.title', aliases: ['invoice', 'support'] },
    { titleKey: 'account.deletion.title', descriptionKey: 'account.deletion.hint' },
  ]).map((entry) => ({ ...entry, isVisible: ({ canSignIn = false }: SettingsSearchContext) => canSignIn })),
  { tab: 'usage', titleKey: 'spending.title', aliases: ['cost', 'tokens', 'price', '费用', '費用', '料金', '비용'] },
  { tab: 'usage', titleKey: 'accountUsage.title', aliases: ['limit', 'quota', '额度', '額度', '上限', '한도'] },
  {
    tab: 'providers',
    titleKey: 'settings.providers.title',
    aliases: ['api key', 'login', 'subscription', 'model', 'ollama', 'llama.cpp', 'local', 'share', 'guest'],
  },
  ...inSection('providers', 'media.models.title', [
    { titleKey: 'media.models.image', aliases: ['picture', 'photo', 'drawing'] },
    { titleKey: 'media.models.video', aliases: ['film', 'movie', 'clip'] },
  ]),
  ...APP_SHORTCUT_DEFINITIONS.map(({ title }) => ({
    tab: 'shortcuts' as const,
    titleKey: title,
    sectionKey: 'settings.shortcuts.title' as const,
  })),
  ...inSection('voice-input', 'voice.settings.title', [
    {
      titleKey: 'voice.settings.title',
      descriptionKey: 'voice.settings.hint',
      aliases: ['dictation', 'speech', 'speak', '听写', '聽寫', '口述', '받아쓰기'],
    },
    {
      titleKey: 'voice.settings.service',
      aliases: ['elevenlabs', 'openai', 'qwen', 'volcengine', 'litellm', 'whisper', 'transcription'],
    },
    { titleKey: 'voice.settings.language' },
    { titleKey: 'voice.settings.microphone' },
    { titleKey: 'voice.refinement.title' },
    { titleKey: 'voice.refinement.enabled', descriptionKey: 'voice.refinement.hint' },
    { titleKey: 'voice.refinement.instructions' },
    { titleKey: 'voice.learning.enabled', descriptionKey: 'voice.learning.hint' },
    {
      titleKey: 'voice.dictionary.title',
      descriptionKey: 'voice.dictionary.hint',
      aliases: ['vocabulary', 'names', 'spelling', 'csv'],
    },
    { titleKey: 'voice.dictionary.shared', descriptionKey: 'voice.dictionary.sharedHint' },
    { titleKey: 'voice.settings.muteOthers', aliases: ['volume', 'music'] },
    { titleKey: 'voice.settings.tones', aliases: ['beep', 'sound'] },
    { titleKey: 'voice.settings.ownVoice', aliases: ['speaker', 'noise'] },
    { titleKey: 'voice.settings.spoken', aliases: ['cost', 'statistics'] },
    { titleKey: 'voice.elsewhere.settings.shortcut', aliases: ['dictation', 'hotkey'] },
  ]),
  ...inSection('agents', 'settings.agents.title', [
    { titleKey: 'settings.agents.version', aliases: ['update', 'claude code', 'codex', 'pi'] },
    { titleKey: 'settings.agents.compaction', descriptionKey: 'settings.agents.compactionHint', aliases: ['context'] },
    { titleKey: 'settings.agents.subagentModel', descriptionKey: 'settings.agents.subagentModelHint' },
    {
      titleKey: 'settings.agents.moreSubagentModels',
      descriptionKey: 'settings.agents.moreSubagentModelsHint',
      aliases: ['codex'],
    },
  ]),
  ...inSection('agents', 'settings.agents.interruptions', [
    { titleKey: 'settings.agents.resume', descriptionKey: 'settings.agents.resumeHint', aliases: ['retry', 'resume'] },
  ]),
  ...inSection('agents', 'settings.agents.resources', [
    { titleKey: 'settings.agents.priority', descriptionKey: 'settings.agents.priorityHint', aliases: ['cpu'] },
    { titleKey: 'settings.agents.capThreads', descriptionKey: 'settings.agents.capThreadsHint', aliases: ['cpu'] },
    { titleKey: 'settings.agents.maxCommands', descriptionKey: 'settings.agents.maxCommandsHint' },
  ]),
  ...inSection('agents', 'teams.limits.title', [
    { titleKey: 'teams.limits.most', aliases: ['worker'] },
    { titleKey: 'teams.limits.many', descriptionKey: 'teams.limits.manyHint' },
    { titleKey: 'teams.limits.idle', descriptionKey: 'teams.limits.idleHint' },
  ]),
  { tab: 'agents', titleKey: 'settings.folders.title', descriptionKey: 'settings.folders.hint' },
  {
    tab: 'agents',
    titleKey: 'permissionReview.standing.title',
    descriptionKey: 'permissionReview.standing.hint',
    aliases: ['permissions', 'allowed'],
  },
  { tab: 'customizations', titleKey: 'customizations.title', descriptionKey: 'customizations.intro' },
  {
    tab: 'ghosts',
    titleKey: 'plugins.title',
    descriptionKey: 'plugins.hint',
    aliases: ['extension', 'add-on', '.marnu'],
  },
  { tab: 'skills', titleKey: 'skills.origins.app', aliases: ['instructions'] },
  { tab: 'skills', titleKey: 'skills.hub.title', descriptionKey: 'skills.hub.addressHint' },
  { tab: 'tools', titleKey: 'toolServers.list', aliases: ['mcp'] },
  { tab: 'tools', titleKey: 'toolServers.own.title', descriptionKey: 'toolServers.own.hint' },
  { tab: 'computer-use', titleKey: 'agentBrowser.title', descriptionKey: 'agentBrowser.allow', aliases: ['chrome'] },
  {
    tab: 'computer-use',
    titleKey: 'agentBrowser.userBrowser.title',
    descriptionKey: 'agentBrowser.userBrowser.hint',
    aliases: ['chrome', 'remote debugging'],
  },
  {
    tab: 'computer-use',
    titleKey: 'settings.computerUse.desktop.title',
    descriptionKey: 'settings.computerUse.desktop.hint',
    aliases: ['desktop', 'windows', 'cua-driver', 'accessibility', 'screen recording'],
  },
  {
    tab: 'computer-use',
    titleKey: 'settings.computerUse.phone.title',
    descriptionKey: 'settings.computerUse.phone.hint',
    aliases: ['adb', 'usb'],
  },
  {
    tab: 'personalization',
    titleKey: 'memory.switch',
    descriptionKey: 'memory.switchHint',
    aliases: ['remember', 'notes', 'personalization', '记住', '記住', '覚える', '기억'],
  },
  ...inSection('remote-control', 'devices.title', [
    {
      titleKey: 'devices.settings.remote',
      descriptionKey: 'devices.settings.remoteHint',
      aliases: ['remote control', 'laptop', 'phone', 'other computers'],
    },
    {
      titleKey: 'remoteDesktop.settings.seen',
      descriptionKey: 'remoteDesktop.settings.seenHint',
      aliases: ['screen sharing', 'remote desktop', 'mouse', 'keyboard'],
    },
    {
      titleKey: 'devices.settings.keepAwake',
      descriptionKey: 'devices.settings.keepAwakeHint',
      aliases: ['sleep', 'caffeine'],
    },
    { titleKey: 'devices.settings.devices', descriptionKey: 'devices.settings.hint' },
  ]).map((entry) => ({ ...entry, isVisible: ({ canSignIn = false }: SettingsSearchContext) => canSignIn })),
  {
    tab: 'remote-control',
    titleKey: 'settings.remote.title',
    descriptionKey: 'settings.remote.hint',
    aliases: ['server', 'remote', 'proxy', 'openssh', '服务器', '伺服器', 'サーバー', '서버'],
  },
  {
    tab: 'remote-control',
    titleKey: 'settings.remote.keys.title',
    descriptionKey: 'settings.remote.keys.hint',
    aliases: ['ssh-keygen', 'ssh-agent', 'public key', '公钥', '公開鍵', '공개 키'],
  },
  {
    tab: 'im-bot',
    titleKey: 'im.settings.bots',
    descriptionKey: 'im.settings.hint',
    aliases: ['telegram', 'discord', 'feishu', 'lark', 'dingtalk', 'wecom', 'wechat', 'bot', 'phone'],
  },
  ...inSection('im-bot', 'im.title', [
    { titleKey: 'im.relay.title', descriptionKey: 'im.relay.hint', aliases: ['slack', 'twitter', 'relay'] },
    { titleKey: 'im.relay.lifecycle' },
    { titleKey: 'im.relay.folders', descriptionKey: 'im.relay.foldersHint' },
    { titleKey: 'im.relay.mode' },
    { titleKey: 'im.relay.folderOf' },
  ]).map((entry) => ({ ...entry, isVisible: ({ hasRelay = false }: SettingsSearchContext) => hasRelay })),
  { tab: 'pi-packages', titleKey: 'settings.piPackages.list', aliases: ['extensions'] },
  { tab: 'worktrees', titleKey: 'savepoint.setting.keep', descriptionKey: 'savepoint.menu', aliases: ['undo', 'git'] },
  { tab: 'github', titleKey: 'github.account', descriptionKey: 'github.accountHint', aliases: ['token'] },
  ...inSection('about', 'settings.about.title', [
    { titleKey: 'settings.about.version' },
    { titleKey: 'settings.about.userData', aliases: ['folder', 'backup'] },
    { titleKey: 'settings.about.logs' },
    { titleKey: 'settings.about.debugLogLabel', descriptionKey: 'settings.about.debugLogDescription' },
    { titleKey: 'settings.about.secrets', aliases: ['keychain', 'encryption', 'password'] },
    { titleKey: 'settings.help.row', aliases: ['help', 'support'] },
  ]),
  { tab: 'about', titleKey: 'settings.about.agentVersions', aliases: ['update', 'claude code', 'codex', 'pi'] },
  {
    tab: 'about',
    titleKey: 'privacy.title',
    aliases: ['privacy', 'telemetry', 'analytics', 'crash', 'support'],
    // SettingsSearch sets this flag as soon as one of heartbeat, analytics or logs is on offer, so
    // a single offer is enough to list the row. Before the host has answered the flag is false and
    // the row cannot be found.
    isVisible: ({ canReport = false }) => canReport,
  },
  ...inSection('about', 'update.title', [
    { titleKey: 'update.newest', aliases: ['upgrade', 'version'], isVisible: hasUpdates },
    { titleKey: 'update.idle', descriptionKey: 'update.idleHint', aliases: ['automatic'], isVisible: hasUpdates },
    { titleKey: 'update.beta', descriptionKey: 'update.betaHint', aliases: ['beta', 'preview'], isVisible: hasUpdates },
  ]),
  ...inSection('about', 'storage.title', [
    { titleKey: 'settings.about.databaseSize', aliases: ['disk', 'free up space', 'clean up', 'database'] },
    { titleKey: 'settings.about.databaseSizeWarning' },
    { titleKey: 'storage.copies', descriptionKey: 'storage.copiesHint', aliases: ['backup'] },
    { titleKey: 'storage.media', aliases: ['images', 'video'] },
    { titleKey: 'storage.worktrees', descriptionKey: 'storage.worktreesHint' },
  ]),
]

/** All that the search knows. A new row of the settings is one line above; a new tab is found by its name without one. */
export const SETTINGS_SEARCH_ENTRIES: readonly SettingsSearchEntry[] = [
  ...SETTINGS_SECTIONS.filter(({ titleKey }) => !rows.some((row) => row.titleKey === titleKey)).map(
    ({ id, titleKey }) => ({ tab: id, titleKey }),
  ),
  ...rows,
]

/**
 * Shared by the rows of the update section, so that they come and go together; the rest of the tab
 * stays searchable without it. Keep it a function declaration: rows refers to it while the module
 * loads, above this line, and a const would not be initialised yet and would throw.
 */
function hasUpdates({ offersUpdates = false }: SettingsSearchContext): boolean {
  return offersUpdates
}

/**
 * Gives neighbouring rows their common tab and section, in the order they are listed. For 'about',
 * 'update.title' and a row titled 'update.beta' it returns an entry with all three. The section
 * itself gets no entry of its own: its name is only searched as part of its rows, so a group that
 * should be found by itself needs a row with that title, as 'account.title' has. Like hasUpdates
 * it is called above its declaration and relies on hoisting.
 */
function inSection(
  tab: SettingsTab,
  sectionKey: TextKey,
  entries: readonly Omit<SettingsSearchEntry, 'tab' | 'sectionKey'>[],
): readonly SettingsSearchEntry[] {
  // Makes new objects and leaves the given ones as they are. The fields of the row come last and
  // would win over tab and sectionKey, which is why the parameter type leaves those two out. A
  // condition set on a row is carried over unchanged.
  return entries.map((entry) => ({ tab, sectionKey, ...entry }))
}
