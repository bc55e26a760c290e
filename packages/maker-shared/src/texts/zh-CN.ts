import accountSignIn from '../../../../resources/texts/zh-CN/accountSignIn.json'
import accountUsage from '../../../../resources/texts/zh-CN/accountUsage.json'
import agentBrowser from '../../../../resources/texts/zh-CN/agentBrowser.json'
import arrangement from '../../../../resources/texts/zh-CN/arrangement.json'
import billing from '../../../../resources/texts/zh-CN/billing.json'
import chat from '../../../../resources/texts/zh-CN/chat.json'
import commands from '../../../../resources/texts/zh-CN/commands.json'
import composer from '../../../../resources/texts/zh-CN/composer.json'
import computerUse from '../../../../resources/texts/zh-CN/computerUse.json'
import customizations from '../../../../resources/texts/zh-CN/customizations.json'
import database from '../../../../resources/texts/zh-CN/database.json'
import devices from '../../../../resources/texts/zh-CN/devices.json'
import errors from '../../../../resources/texts/zh-CN/errors.json'
import frame from '../../../../resources/texts/zh-CN/frame.json'
import ghosts from '../../../../resources/texts/zh-CN/ghosts.json'
import github from '../../../../resources/texts/zh-CN/github.json'
import goals from '../../../../resources/texts/zh-CN/goals.json'
import help from '../../../../resources/texts/zh-CN/help.json'
import im from '../../../../resources/texts/zh-CN/im.json'
import learning from '../../../../resources/texts/zh-CN/learning.json'
import localModels from '../../../../resources/texts/zh-CN/localModels.json'
import media from '../../../../resources/texts/zh-CN/media.json'
import memory from '../../../../resources/texts/zh-CN/memory.json'
import panels from '../../../../resources/texts/zh-CN/panels.json'
import permissionReview from '../../../../resources/texts/zh-CN/permissionReview.json'
import piPackages from '../../../../resources/texts/zh-CN/piPackages.json'
import pluginViews from '../../../../resources/texts/zh-CN/pluginViews.json'
import privacy from '../../../../resources/texts/zh-CN/privacy.json'
import providerShares from '../../../../resources/texts/zh-CN/providerShares.json'
import providers from '../../../../resources/texts/zh-CN/providers.json'
import remoteDesktop from '../../../../resources/texts/zh-CN/remoteDesktop.json'
import remoteHosts from '../../../../resources/texts/zh-CN/remoteHosts.json'
import schedules from '../../../../resources/texts/zh-CN/schedules.json'
import search from '../../../../resources/texts/zh-CN/search.json'
import sessions from '../../../../resources/texts/zh-CN/sessions.json'
import settings from '../../../../resources/texts/zh-CN/settings.json'
import skills from '../../../../resources/texts/zh-CN/skills.json'
import spending from '../../../../resources/texts/zh-CN/spending.json'
import storage from '../../../../resources/texts/zh-CN/storage.json'
import subagents from '../../../../resources/texts/zh-CN/subagents.json'
import systemIntegration from '../../../../resources/texts/zh-CN/systemIntegration.json'

import teams from '../../../../resources/texts/zh-CN/teams.json'
import updates from '../../../../resources/texts/zh-CN/updates.json'
import voice from '../../../../resources/texts/zh-CN/voice.json'
import window from '../../../../resources/texts/zh-CN/window.json'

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
