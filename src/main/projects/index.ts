/*
 * Connects project names, linked folders and task tags to the router and offers the registered
 * projects to the rest of the app. Each request calls captureOwner anew, so it works for the owner
 * of that moment. The settings are made first, shared with createRegisteredProjects and given up
 * in dispose.
 */
import { sidebarOrderChannels } from '@marnu/maker-shared/channels'
import { requireObject, requireString } from '../foundation/arguments'
import { listProjectAliases, setProjectAlias } from './aliases'
import { listLinkedProjects } from './linkedFolders'
import { createRegisteredProjects } from './registeredProjects'
import { createSidebarSettings, requireProjectKey, type SidebarSettingsOptions } from './sidebarSettings'
import { executeTaskTagCommand } from './taskTags'

export type { RegisteredProjects } from './registeredProjects'

interface ProjectsOptions extends SidebarSettingsOptions {
  readonly dialogueRoot: string
}

/** How the user has arranged projects and sessions: names, order, pins and tags. */
export function createProjects(options: ProjectsOptions) {
  const { router, captureOwner, dialogueRoot } = options
  const settings = createSidebarSettings(options)
  const stop = router.serve(sidebarOrderChannels.localDb, {
    projectAliases: {
      list: () => listProjectAliases(captureOwner()),
      set(_caller, value) {
        const { projectKey, alias } = requireObject(value, 'name')
        // Empty is allowed because setProjectAlias takes it as the wish to remove the name. The
        // limit lies above the 120 characters kept there, so a somewhat longer name is shortened
        // and not refused.
        const name = requireString(alias, 'alias', { allowEmpty: true, maxLength: 1000 })
        return setProjectAlias(captureOwner(), requireProjectKey(projectKey), name)
      },
    },
    recentWorkdirs: { listLinked: () => listLinkedProjects(captureOwner()) },
    taskTags: { execute: (_caller, command) => executeTaskTagCommand(captureOwner(), command) },
  })
  return {
    registered: createRegisteredProjects({ captureOwner, settings, dialogueRoot }),
    dispose() {
      stop()
      settings.dispose()
    },
  }
}
