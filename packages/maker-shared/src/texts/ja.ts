import accountSignIn from '../../../../resources/texts/ja/accountSignIn.json'
import accountUsage from '../../../../resources/texts/ja/accountUsage.json'
import agentBrowser from '../../../../resources/texts/ja/agentBrowser.json'
import arrangement from '../../../../resources/texts/ja/arrangement.json'
import billing from '../../../../resources/texts/ja/billing.json'
import chat from '../../../../resources/texts/ja/chat.json'
import commands from '../../../../resources/texts/ja/commands.json'
import composer from '../../../../resources/texts/ja/composer.json'
import computerUse from '../../../../resources/texts/ja/computerUse.json'
import customizations from '../../../../resources/texts/ja/customizations.json'
import database from '../../../../resources/texts/ja/database.json'
import devices from '../../../../resources/texts/ja/devices.json'
import errors from '../../../../resources/texts/ja/errors.json'
import frame from '../../../../resources/texts/ja/frame.json'
import ghosts from '../../../../resources/texts/ja/ghosts.json'
import github from '../../../../resources/texts/ja/github.json'
import goals from '../../../../resources/texts/ja/goals.json'
import help from '../../../../resources/texts/ja/help.json'
import im from '../../../../resources/texts/ja/im.json'
import learning from '../../../../resources/texts/ja/learning.json'
import localModels from '../../../../resources/texts/ja/localModels.json'
import media from '../../../../resources/texts/ja/media.json'
import memory from '../../../../resources/texts/ja/memory.json'
import panels from '../../../../resources/texts/ja/panels.json'
import permissionReview from '../../../../resources/texts/ja/permissionReview.json'
import piPackages from '../../../../resources/texts/ja/piPackages.json'
import pluginViews from '../../../../resources/texts/ja/pluginViews.json'
import privacy from '../../../../resources/texts/ja/privacy.json'
import providerShares from '../../../../resources/texts/ja/providerShares.json'
import providers from '../../../../resources/texts/ja/providers.json'
import remoteDesktop from '../../../../resources/texts/ja/remoteDesktop.json'
import remoteHosts from '../../../../resources/texts/ja/remoteHosts.json'
import schedules from '../../../../resources/texts/ja/schedules.json'
import search from '../../../../resources/texts/ja/search.json'
import sessions from '../../../../resources/texts/ja/sessions.json'
import settings from '../../../../resources/texts/ja/settings.json'
import skills from '../../../../resources/texts/ja/skills.json'
import spending from '../../../../resources/texts/ja/spending.json'
import storage from '../../../../resources/texts/ja/storage.json'
import subagents from '../../../../resources/texts/ja/subagents.json'
import systemIntegration from '../../../../resources/texts/ja/systemIntegration.json'

import teams from '../../../../resources/texts/ja/teams.json'
import updates from '../../../../resources/texts/ja/updates.json'
import voice from '../../../../resources/texts/ja/voice.json'
import window from '../../../../resources/texts/ja/window.json'

/** Not merged yet: a page that loads them has what merges them. */
export default [
  devices,
  remoteHosts,
  errors,
  frame,
  ghosts,
  window,
  settings,
  privacy,
  providers,
  providerShares,
  remoteDesktop,
  sessions,
  chat,
  composer,
  computerUse,
  piPackages,
  pluginViews,
  customizations,
  subagents,
  commands,
  github,
  permissionReview,
  spending,
  search,
  skills,
  schedules,
  goals,
  help,
  im,
  teams,
  updates,
  agentBrowser,
  arrangement,
  billing,
  panels,
  database,
  media,
  memory,
  accountSignIn,
  accountUsage,
  learning,
  localModels,
  storage,
  systemIntegration,
  voice,
]
