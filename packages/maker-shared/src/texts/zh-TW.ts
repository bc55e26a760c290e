import accountSignIn from '../../../../resources/texts/zh-TW/accountSignIn.json'
import accountUsage from '../../../../resources/texts/zh-TW/accountUsage.json'
import agentBrowser from '../../../../resources/texts/zh-TW/agentBrowser.json'
import arrangement from '../../../../resources/texts/zh-TW/arrangement.json'
import billing from '../../../../resources/texts/zh-TW/billing.json'
import chat from '../../../../resources/texts/zh-TW/chat.json'
import commands from '../../../../resources/texts/zh-TW/commands.json'
import composer from '../../../../resources/texts/zh-TW/composer.json'
import computerUse from '../../../../resources/texts/zh-TW/computerUse.json'
import customizations from '../../../../resources/texts/zh-TW/customizations.json'
import database from '../../../../resources/texts/zh-TW/database.json'
import devices from '../../../../resources/texts/zh-TW/devices.json'
import errors from '../../../../resources/texts/zh-TW/errors.json'
import frame from '../../../../resources/texts/zh-TW/frame.json'
import ghosts from '../../../../resources/texts/zh-TW/ghosts.json'
import github from '../../../../resources/texts/zh-TW/github.json'
import goals from '../../../../resources/texts/zh-TW/goals.json'
import help from '../../../../resources/texts/zh-TW/help.json'
import im from '../../../../resources/texts/zh-TW/im.json'
import learning from '../../../../resources/texts/zh-TW/learning.json'
import localModels from '../../../../resources/texts/zh-TW/localModels.json'
import media from '../../../../resources/texts/zh-TW/media.json'
import memory from '../../../../resources/texts/zh-TW/memory.json'
import panels from '../../../../resources/texts/zh-TW/panels.json'
import permissionReview from '../../../../resources/texts/zh-TW/permissionReview.json'
import piPackages from '../../../../resources/texts/zh-TW/piPackages.json'
import pluginViews from '../../../../resources/texts/zh-TW/pluginViews.json'
import privacy from '../../../../resources/texts/zh-TW/privacy.json'
import providerShares from '../../../../resources/texts/zh-TW/providerShares.json'
import providers from '../../../../resources/texts/zh-TW/providers.json'
import remoteDesktop from '../../../../resources/texts/zh-TW/remoteDesktop.json'
import remoteHosts from '../../../../resources/texts/zh-TW/remoteHosts.json'
import schedules from '../../../../resources/texts/zh-TW/schedules.json'
import search from '../../../../resources/texts/zh-TW/search.json'
import sessions from '../../../../resources/texts/zh-TW/sessions.json'
import settings from '../../../../resources/texts/zh-TW/settings.json'
import skills from '../../../../resources/texts/zh-TW/skills.json'
import spending from '../../../../resources/texts/zh-TW/spending.json'
import storage from '../../../../resources/texts/zh-TW/storage.json'
import subagents from '../../../../resources/texts/zh-TW/subagents.json'
import systemIntegration from '../../../../resources/texts/zh-TW/systemIntegration.json'

import teams from '../../../../resources/texts/zh-TW/teams.json'
import updates from '../../../../resources/texts/zh-TW/updates.json'
import voice from '../../../../resources/texts/zh-TW/voice.json'
import window from '../../../../resources/texts/zh-TW/window.json'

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
