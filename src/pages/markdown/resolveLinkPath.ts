import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { PathResolution } from '@marnu/maker-shared/channels'
import { bridgeOf } from '../host'

const MAX_KNOWN = 2000
const MAX_AT_ONCE = 500
const GATHERING_MS = 16
const NOTHING: PathResolution = { status: 'none', candidates: [] }

type Batch = Map<string, (answer: PathResolution) => void>

const known = new BoundedMap<string, Promise<PathResolution>>(MAX_KNOWN)
const batches = new Map<string, Batch>()

/** What a reference of an agent leads to, as the host finds it. The references of one moment are asked for together. */
export function resolveLinkPath(
  href: string,
  workingDir: string,
  sessionId: string | undefined,
): Promise<PathResolution> {
  const key = JSON.stringify([sessionId, workingDir, href])
  const asked = known.get(key)
  if (asked) return asked
  const answer = new Promise<PathResolution>((resolve) => batchFor(workingDir, sessionId).set(href, resolve))
  known.set(key, answer)
  // It may be written later: only what is there stays known.
  void answer.then(({ status }) => status === 'none' && known.delete(key))
  return answer
}

function batchFor(workingDir: string, sessionId: string | undefined): Batch {
  const key = JSON.stringify([sessionId, workingDir])
  const open = batches.get(key)
  if (open && open.size < MAX_AT_ONCE) return open
  const batch: Batch = new Map()
  batches.set(key, batch)
  setTimeout(() => {
    if (batches.get(key) === batch) batches.delete(key)
    void resolveLinkPathsBatch(workingDir, sessionId, batch)
  }, GATHERING_MS)
  return batch
}

async function resolveLinkPathsBatch(workingDir: string, sessionId: string | undefined, batch: Batch): Promise<void> {
  const hrefs = [...batch.keys()]
  // Without an answer the references stay plain text.
  const answers = await bridgeOf(sessionId)
    .resolvePathBatch({ hrefs, workingDir })
    .catch(() => ({}))
  for (const [href, resolve] of batch) resolve((answers as Record<string, PathResolution>)[href] ?? NOTHING)
}
