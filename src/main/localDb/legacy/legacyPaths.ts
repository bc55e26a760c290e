/** Where the earlier product's database waits to become that of an owner, with the next start. */
export const legacyDatabasePath = (databasePath: string): string => `${databasePath}.legacy`

/** Stands beside the database of an owner who has been asked about earlier data. */
export const legacyAnswerPath = (databasePath: string): string => `${databasePath}.legacy.json`
