/*
 * Passes messages from the parent to the PDF job and exits on disconnect.
 */
import { serveOnePdfJob } from '../main/foundation/pdf/readPdf'

process.on(
  'message',
  serveOnePdfJob((message) => process.send?.(message)),
)
process.on('disconnect', () => process.exit())
