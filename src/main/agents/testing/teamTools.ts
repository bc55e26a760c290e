/*
 * Builds the helper tool server on stubs, with the team tools in it, so that a test can give
 * `connectTools` to an agent and read in `reported` what the worker sent. The tools are disposed
 * after the test.
 */
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Teams } from '../../teams'
import { createTools } from '../../tools'
import { createListedServer, ToolRegistry } from '../../tools/framework'
import { HELPER_CATEGORIES, HELPER_GROUPS } from '../../tools/helper/types'
import { addTeamTools } from '../../tools/teams'
import { closeAfterTest } from './conversation'

/** The tools of a worker, and what they have told its lead. */
export function startTeamTools() {
  // Returned as the same array that `report` pushes to, so messages that come later appear in it,
  // in order.
  const reported: string[] = []
  const report = async (_: string, message: string) => reported.push(message)
  const registry = new ToolRegistry(HELPER_CATEGORIES)
  // Each query gets the same active row, whatever it asks for.
  const owner = { db: { queryOne: async () => ({ status: 'active' }) }, isCurrent: () => true }
  const captureOwner = () => owner as unknown as OwnerWork
  const questions = { ask: () => Promise.reject(new Error('nobody is asked')), dismiss: () => {} }
  addTeamTools(registry, async () => ({ report }) as unknown as Teams, {
    ...{ captureOwner, questions },
    rightsOf: () => undefined,
  })
  const server = createListedServer({
    name: 'marnu_helper',
    about: '',
    registry,
    groups: HELPER_GROUPS,
    captureOwner,
    rightsOf: () => undefined,
  })
  const { connect: connectTools, dispose } = createTools([() => [server]])
  closeAfterTest(dispose)
  return { connectTools, reported }
}

/** The arguments with which a model says something to the lead. */
export const toLead = (message: string) => ({ name: 'send_to_lead', args: { message } })
