/*
 * Registers the tools for listing, adding and renaming the user's projects. Each handler turns the
 * agent's snake_case arguments into a call on the registered projects and turns the result back
 * into a payload. The projects come through a function that is awaited in each call, so
 * registering the tools doesn't wait for them and needs none to be ready.
 */
import * as z from 'zod'
import type { RegisteredProjects } from '../../projects'
import { errorPayload, okPayload } from '../framework'
import type { HelperRegistry } from './types'

const workingDir = z.string().min(1).describe('The full path of the folder.')

/** Lets agents see, add and name the projects of the user. */
export function addProjectTools(registry: HelperRegistry, projects: () => Promise<RegisteredProjects>): void {
  registry.register({
    name: 'list_projects',
    category: 'marnu',
    description: 'Lists the folders that the user works in, the latest first, with the names that the user gave them.',
    inputShape: {
      include_hidden: z.boolean().default(false).describe('Also those that the user has removed from the sidebar.'),
      offset: z.number().int().min(0).default(0),
      limit: z.number().int().min(1).max(100).default(50),
    },
    async handler({ include_hidden, offset, limit }) {
      // Pages are chained by the agent: next_offset of one answer is the offset of the next call,
      // and total tells how many there are in all.
      const page = await (await projects()).listProjects({ includeHidden: include_hidden, offset, limit })
      // The fields are copied one by one, so a new field of a project doesn't reach agents until
      // it is added here.
      return okPayload({
        projects: page.projects.map((project) => ({
          working_dir: project.workingDir,
          directory_name: project.directoryName,
          alias: project.alias,
          hidden: project.hidden,
          exists: project.exists,
          last_used_at: new Date(project.lastUsedAt).toISOString(),
        })),
        total: page.total,
        next_offset: page.nextOffset,
      })
    },
  })

  registry.register({
    name: 'create_project',
    category: 'marnu',
    description: 'Adds an existing folder of this computer to the projects of the user.',
    inputShape: { working_dir: workingDir },
    async handler({ working_dir }) {
      const made = await (await projects()).createProject(working_dir)
      // Answers with the folder as createProject returns it, not as the agent wrote it. Later
      // calls should use that one.
      return made.ok ? okPayload({ working_dir: made.workingDir }) : errorPayload(made.errorCode, made.message)
    },
  })

  registry.register({
    name: 'rename_project',
    category: 'marnu',
    description: 'Changes the name under which the app shows a project. The folder keeps its own.',
    inputShape: { working_dir: workingDir, name: z.string().max(1000).describe('Empty for the name of the folder.') },
    // An empty name is valid input here, unlike an empty folder: it takes the given name away. The
    // alias in the answer shows what holds afterwards.
    async handler({ working_dir, name }) {
      const named = await (await projects()).renameProject(working_dir, name)
      return named.ok
        ? okPayload({ working_dir: named.workingDir, alias: named.alias })
        : errorPayload(named.errorCode, named.message)
    },
  })
}
