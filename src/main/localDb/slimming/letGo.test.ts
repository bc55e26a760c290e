/*
 * Interrupts the clean-up of removed tasks once and checks what a second run repeats.
 */
import { expect, test } from 'vitest'
import { createTestDatabase } from '../testing/testDatabase'
import { letGoOfRemovedTasks } from './letGo'
import { LET_GO_KEY } from './removeTasks'

test('whoever ends the app in the middle finds the rest done by the next start', async () => {
  const { client, connection, close } = await createTestDatabase()
  // Sixty tasks make batches of 25, 25 and 10.
  const taskIds = Array.from({ length: 60 }, (_, index) => `task ${index}`)
  connection
    .prepare('INSERT INTO migration_meta (key, value) VALUES (?, ?)')
    .run(LET_GO_KEY, JSON.stringify({ taskIds, attachments: ['/a.bin'] }))
  const deleted = new Set<string>()
  const removed: string[] = []
  const start = (endsAt?: string) =>
    letGoOfRemovedTasks(client, {
      async deleteTask(id) {
        // Throws before the task is noted as deleted.
        if (id === endsAt) throw new Error('the app ends')
        deleted.add(id)
      },
      removeAttachments: async (paths) => removed.push(...paths),
    })
  await expect(start('task 30')).rejects.toThrow('the app ends')
  // Leaves only the second run's tasks to count.
  deleted.clear()
  await start()
  // The end came in the second batch, when the stored list began at task 25. So 25 to 59 are done,
  // 35 in all, and 25 to 29 for the second time.
  expect([deleted.size, deleted.has('task 24'), deleted.has('task 25')]).toEqual([35, false, true])
  // The first batch's record already had no attachments, so they are removed once.
  expect(removed).toEqual(['/a.bin'])
  expect(connection.prepare('SELECT count(*) FROM migration_meta WHERE key = ?').pluck().get(LET_GO_KEY)).toBe(0)
  close()
})
