import type { Environment } from '../environment'
import { findHomes } from '../pastSessions/agentHomes'
import { runInThread } from './runInThread'
import type { CustomizationItems, CustomizationRequest } from './types'

export interface ScanPlaces {
  /** Where the scripts of the threads lie. */
  readonly workersDir: string
  /** What the agents are started with: it can lead them to other homes. */
  readonly environment: () => Promise<Environment>
}

/** Skills, commands, subagents and more that the agents find. The disk is read afresh each time. */
export const listCustomizations = async (
  request: CustomizationRequest,
  { workersDir, environment }: ScanPlaces,
): Promise<CustomizationItems> => runInThread(workersDir, 'scan', request, findHomes(await environment()))
