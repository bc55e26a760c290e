export { createBlockStream } from '../sse/blockStream'
export { composeSseBlockRewrites, rewriteEvents } from '../sse/blocks'
export { createItemIdRewrite } from './itemIds'
export { repairResponsesEventNullArrays } from './missingArrays'
export {
  annotateEmptyResponsesToolOutputs,
  backfillWebSearchQueries,
  stripCanonicalOnlyToolFields,
} from './requestBody'
export { createNamespaceScrub } from './selfNamedNamespaces'
export { createSnapshotRewrite } from './snapshots'
export { createStatusBackfill } from './statuses'
export { dropUnnamedImages } from './unnamedImages'
