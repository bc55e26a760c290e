export { createBlockStream } from '../sse/blockStream'
export { composeSseBlockRewrites, rewriteEvents } from '../sse/blocks'
export { failBlockedAnswers } from './blockedAnswers'
export {
  annotateEmptyResponsesToolOutputs,
  backfillWebSearchQueries,
  stripCanonicalOnlyToolFields,
} from './bodyRepairs'
export { createItemIdRewrite } from './itemIdRepair'
export { repairResponsesEventNullArrays } from './missingArrays'
export { createNamespaceScrub } from './selfNamedNamespaces'
export { createSnapshotRewrite } from './snapshots'
export { createStatusBackfill } from './statuses'
export { dropUnnamedImages } from './unnamedImages'
