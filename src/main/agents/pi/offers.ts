import fs from 'node:fs'
import path from 'node:path'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { CustomizationItems, CustomizationRequest } from '../customizations/types'
import type { Environment } from '../environment'
import { findHomes } from '../pastSessions/agentHomes'
import { type PiSkills, skillsFor } from './skills'
import { readDefinitions, type SubagentDefinition } from './subagents/definitions'
import type { PiAdapterOptions } from './types'

export type FindCustomizations = (request: CustomizationRequest) => Promise<CustomizationItems>

/** What the user and the project have written for agents, as one pi process gets it. */
export interface PiOffers {
  readonly skills: PiSkills
  /** For pi's command line: the user's own commands. */
  readonly promptArgs: readonly string[]
  readonly definitions: readonly SubagentDefinition[]
}

interface OffersRequest {
  readonly workingDir: string
  readonly isTrusted: boolean
  readonly isReview: boolean
}

const NOTHING: PiOffers = {
  skills: { args: ['--no-skills'], folders: [], isOfProject: () => false },
  promptArgs: [],
  definitions: [],
}

export async function findOffers(
  { findCustomizations, findSkills }: Pick<PiAdapterOptions, 'findCustomizations' | 'findSkills'>,
  { workingDir, isTrusted, isReview }: OffersRequest,
  environment: Environment,
  log: Pick<Logger, 'warn'>,
): Promise<PiOffers> {
  // What a project tells its agents is no matter for a review.
  if (isReview) return NOTHING
  try {
    const request = { workingDirs: [workingDir], kinds: ['skill', 'agent'] } as const
    const [found, ofApp] = await Promise.all([findCustomizations(request), findSkills?.(workingDir)])
    const { pi: home } = findHomes(environment)
    const prompts = path.join(home, 'prompts')
    return {
      skills: skillsFor(found, { ownFolder: path.join(home, 'skills'), isTrusted, ...ofApp }),
      promptArgs: fs.existsSync(prompts) ? ['--prompt-template', prompts] : [],
      definitions: readDefinitions(found.items, isTrusted),
    }
  } catch (error) {
    // Where its links lead is not known now.
    log.warn('pi starts without skills', { error: errorText(error) })
    return NOTHING
  }
}
