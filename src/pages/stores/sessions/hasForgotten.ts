import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'

/** The mark of "/clear": the agent knows nothing of what stands above it. */
export const hasForgotten = ({ role, content }: SessionMessage): boolean =>
  role === 'compact_boundary' && parseJsonRecord(content)?.trigger === 'clear'
