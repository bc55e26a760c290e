import accountSignIn from '../../../../resources/texts/ko/accountSignIn.json'
import accountUsage from '../../../../resources/texts/ko/accountUsage.json'
import agentBrowser from '../../../../resources/texts/ko/agentBrowser.json'
import arrangement from '../../../../resources/texts/ko/arrangement.json'
import billing from '../../../../resources/texts/ko/billing.json'
import chat from '../../../../resources/texts/ko/chat.json'
import commands from '../../../../resources/texts/ko/commands.json'
import composer from '../../../../resources/texts/ko/composer.json'
import computerUse from '../../../../resources/texts/ko/computerUse.json'
import customizations from '../../../../resources/texts/ko/customizations.json'
import database from '../../../../resources/texts/ko/database.json'
import devices from '../../../../resources/texts/ko/devices.json'
import errors from '../../../../resources/texts/ko/errors.json'
import frame from '../../../../resources/texts/ko/frame.json'
import ghosts from '../../../../resources/texts/ko/ghosts.json'
import github from '../../../../resources/texts/ko/github.json'
import goals from '../../../../resources/texts/ko/goals.json'
import help from '../../../../resources/texts/ko/help.json'
import im from '../../../../resources/texts/ko/im.json'
import learning from '../../../../resources/texts/ko/learning.json'
import localModels from '../../../../resources/texts/ko/localModels.json'
import media from '../../../../resources/texts/ko/media.json'
import memory from '../../../../resources/texts/ko/memory.json'
import panels from '../../../../resources/texts/ko/panels.json'
import permissionReview from '../../../../resources/texts/ko/permissionReview.json'
import piPackages from '../../../../resources/texts/ko/piPackages.json'
import pluginViews from '../../../../resources/texts/ko/pluginViews.json'
import privacy from '../../../../resources/texts/ko/privacy.json'
import providerShares from '../../../../resources/texts/ko/providerShares.json'
import providers from '../../../../resources/texts/ko/providers.json'
import remoteDesktop from '../../../../resources/texts/ko/remoteDesktop.json'
import remoteHosts from '../../../../resources/texts/ko/remoteHosts.json'
import schedules from '../../../../resources/texts/ko/schedules.json'
import search from '../../../../resources/texts/ko/search.json'
import sessions from '../../../../resources/texts/ko/sessions.json'
import settings from '../../../../resources/texts/ko/settings.json'
import skills from '../../../../resources/texts/ko/skills.json'
import spending from '../../../../resources/texts/ko/spending.json'
import storage from '../../../../resources/texts/ko/storage.json'
import subagents from '../../../../resources/texts/ko/subagents.json'
import systemIntegration from '../../../../resources/texts/ko/systemIntegration.json'

import teams from '../../../../resources/texts/ko/teams.json'
import updates from '../../../../resources/texts/ko/updates.json'
import voice from '../../../../resources/texts/ko/voice.json'
import window from '../../../../resources/texts/ko/window.json'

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
