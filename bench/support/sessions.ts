import Sqlite from 'better-sqlite3'
import { addSession } from '../../src/main/localDb/schema/testRows'

/** All of the last day, so that none is behind "Show more". The app must not run. */
export function addSessions(file: string, count: number): void {
  const database = new Sqlite(file)
  database.transaction(() => {
    for (let index = 0; index < count; index++) {
      const time = Date.now() - index * 15_000
      const columns = { working_dir: `/work/project${index % 40}`, created_at: time, updated_at: time }
      addSession(database, `session${index}`, { title: `Look at the thing with number ${index}`, ...columns })
    }
  })()
  database.close()
}
