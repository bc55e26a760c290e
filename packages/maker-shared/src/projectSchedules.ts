/** Where a project keeps its own schedules. They travel with the repository. */
export const AUTOMATIONS_REL_PATH = '.marnu/schedules.json'
