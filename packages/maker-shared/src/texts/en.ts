/*
 * Builds the English catalog by merging one JSON file of texts for each area into a single tree.
 * The imports are static, so whoever loads this module at run time gets all the English texts at
 * once, whereas the Japanese and Korean modules export unmerged lists that are fetched on demand
 * and merged by loadCatalog. The type of the merged tree is also the source of TextKey, which the
 * index derives through a type-only import. The import named window hides the browser's global of
 * that name in this module.
 */
import accountSignIn from '../../../../resources/texts/en/accountSignIn.json'
import accountUsage from '../../../../resources/texts/en/accountUsage.json'
import agentBrowser from '../../../../resources/texts/en/agentBrowser.json'
import arrangement from '../../../../resources/texts/en/arrangement.json'
import billing from '../../../../resources/texts/en/billing.json'
import chat from '../../../../resources/texts/en/chat.json'
import commands from '../../../../resources/texts/en/commands.json'
import composer from '../../../../resources/texts/en/composer.json'
import computerUse from '../../../../resources/texts/en/computerUse.json'
import customizations from '../../../../resources/texts/en/customizations.json'
import database from '../../../../resources/texts/en/database.json'
import devices from '../../../../resources/texts/en/devices.json'
import errors from '../../../../resources/texts/en/errors.json'
import frame from '../../../../resources/texts/en/frame.json'
import ghosts from '../../../../resources/texts/en/ghosts.json'
import github from '../../../../resources/texts/en/github.json'
import goals from '../../../../resources/texts/en/goals.json'
import help from '../../../../resources/texts/en/help.json'
import im from '../../../../resources/texts/en/im.json'
import learning from '../../../../resources/texts/en/learning.json'
import localModels from '../../../../resources/texts/en/localModels.json'
import media from '../../../../resources/texts/en/media.json'
import memory from '../../../../resources/texts/en/memory.json'
import panels from '../../../../resources/texts/en/panels.json'
import permissionReview from '../../../../resources/texts/en/permissionReview.json'
import piPackages from '../../../../resources/texts/en/piPackages.json'
import pluginViews from '../../../../resources/texts/en/pluginViews.json'
import privacy from '../../../../resources/texts/en/privacy.json'
import providerShares from '../../../../resources/texts/en/providerShares.json'
import providers from '../../../../resources/texts/en/providers.json'
import remoteDesktop from '../../../../resources/texts/en/remoteDesktop.json'
import remoteHosts from '../../../../resources/texts/en/remoteHosts.json'
import schedules from '../../../../resources/texts/en/schedules.json'
import search from '../../../../resources/texts/en/search.json'
import sessions from '../../../../resources/texts/en/sessions.json'
import settings from '../../../../resources/texts/en/settings.json'
import skills from '../../../../resources/texts/en/skills.json'
import spending from '../../../../resources/texts/en/spending.json'
import storage from '../../../../resources/texts/en/storage.json'
import subagents from '../../../../resources/texts/en/subagents.json'
import systemIntegration from '../../../../resources/texts/en/systemIntegration.json'

import teams from '../../../../resources/texts/en/teams.json'
import updates from '../../../../resources/texts/en/updates.json'
import voice from '../../../../resources/texts/en/voice.json'
import window from '../../../../resources/texts/en/window.json'
import { mergeTexts } from './merge'

/**
 * An area counts only once it is both imported and passed here: an import alone adds neither its
 * texts to the tree nor its keys to TextKey. A nested entry such as { a: { b: 'text' } } gives the
 * key "a.b", which readText follows one part at a time. The Japanese and Korean lists hold the
 * same areas in this same order, so an area added, removed or moved here needs the same change
 * there. The merge runs once, when the module is first evaluated.
 */
export default mergeTexts(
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
)
