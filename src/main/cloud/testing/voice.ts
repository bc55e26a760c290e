import { randomUUID } from 'node:crypto'
import { type CloudState, type Routes, refuse } from './state'

/** Sessions in which speech becomes text. Who listens is set by the test. */
export function voiceRoutes(state: CloudState) {
  const voice = { websocketUrl: '', tickets: [] as string[] }
  const routes: Routes = {
    'POST /api/voice/sessions'(request) {
      if (!state.whoAsks(request)) return refuse(401, 'UNAUTHORIZED')
      const ticket = `ticket-${randomUUID()}`
      voice.tickets.push(ticket)
      const asr = { provider: request.body.asrProvider, websocketUrl: voice.websocketUrl }
      return { body: { sessionId: randomUUID(), ticket, asr } }
    },
  }
  return { voice, routes }
}
