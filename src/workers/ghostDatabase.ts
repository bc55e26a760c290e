/*
 * Answers database orders from the parent process; each reply carries its order's id, as several
 * can be under way.
 */
import { endWithHost } from '../main/foundation/endWithHost'
import { createDatabaseWork, type DatabaseOrder } from '../main/ghosts/library/databases/work'

endWithHost()
const answer = createDatabaseWork()
process.on('message', async (order: DatabaseOrder) => {
  process.send?.({ id: order.id, result: await answer(order) })
})
