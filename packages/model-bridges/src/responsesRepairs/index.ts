export { createBlockStream } from './blockStream'
export { blockData, composeSseBlockRewrites, type EventRepair, rewriteEvents, withBlockData } from './blocks'
export { compileCodeModeHelperInput } from './codeMode'
export { asRequestTransform } from './copyOnWrite'
export { isUnsupportedResponsesImageErrorObject, isUnsupportedResponsesImageErrorPayload } from './imageErrors'
export { createItemIdRewrite, createRepairState, type ItemIdRepairOptions, repairEventPayload } from './itemIds'
export { repairResponsesEventNullArrays } from './missingArrays'
export {
  annotateEmptyResponsesToolOutputs,
  backfillWebSearchQueries,
  CANONICAL_ONLY_TOOL_FIELDS,
  isWhitespaceOnlyTextPartArray,
  stripCanonicalOnlyToolFields,
} from './requestBody'
export { collectSelfNamedNamespaceScrubAuthorization, scrubSelfNamedToolCallNamespace } from './selfNamedNamespaces'
export { createSnapshotRewrite, repairResponseSnapshot, repairResponsesSnapshotJson } from './snapshots'
export { createStatusBackfill } from './statuses'
