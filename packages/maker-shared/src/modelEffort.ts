/** As much of a model's entry as says which efforts it takes. */
interface EffortModel<Effort extends string = string> {
  readonly efforts: readonly Effort[]
  readonly defaultEffort?: Effort | null
}

export interface EffortRequest<Effort extends string = string> {
  readonly requested?: string | null
  readonly model: EffortModel<Effort> | undefined
  /** What the user chose for models earlier, by model id. */
  readonly overrides?: Readonly<Record<string, string>>
  readonly modelId?: string
  /** Stands for "no effort". */
  readonly noEffortFallback?: string | null
  /** What counts where the model names no efforts. */
  readonly noEffortsBehavior?: 'fallback-only' | 'requested-first' | 'override-first'
}

/** The effort that a model is asked for: the wanted one if it takes it, else the nearest thing to a choice of the user. */
export function resolveModelEffort({
  requested,
  model,
  overrides,
  modelId,
  noEffortFallback = null,
  noEffortsBehavior = 'fallback-only',
}: EffortRequest): string | null {
  const override = overrides && modelId && Object.hasOwn(overrides, modelId) ? overrides[modelId] : undefined
  if (!model?.efforts.length) {
    const first = { 'fallback-only': null, 'requested-first': requested, 'override-first': override }[noEffortsBehavior]
    return first || noEffortFallback
  }
  const wanted = [requested, override, model.defaultEffort].find((effort) => effort && model.efforts.includes(effort))
  return wanted ?? model.efforts.find((effort) => effort !== 'none') ?? noEffortFallback
}
