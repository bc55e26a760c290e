import { serveOnePdfJob } from '../main/workspace/reviewRuns/pdf/readText'

process.on(
  'message',
  serveOnePdfJob((message) => process.send?.(message)),
)
process.on('disconnect', () => process.exit())
