import { REASONING_EFFORTS, type ReasoningEffort } from '@marnu/maker-shared/modelCatalog'
import { forModel, listsModel } from './modelLists'
import { type CompatibilityProfile, REASONING_EFFORT_OMIT_SENTINEL } from './profiles'

const CODEX_SCALE: readonly ReasoningEffort[] = ['low', 'medium', 'high', 'xhigh']

/** An amount of reasoning. "none" is no small one: nothing else may become it. */
const isEffort = (value: string): value is ReasoningEffort =>
  value !== 'none' && (REASONING_EFFORTS as readonly string[]).includes(value)

/** The efforts that the endpoint takes for a model; undefined when the profile says nothing. */
export function configuredReasoningEfforts(
  profile: CompatibilityProfile,
  model: string,
): readonly ReasoningEffort[] | undefined {
  if (listsModel(profile.noReasoningModels, model)) return []
  const listed = forModel(profile.modelReasoningEfforts, model) ?? profile.reasoningEfforts
  if (!listed) return undefined
  const mapped = effortMap(profile, model)
  return REASONING_EFFORTS.filter(
    (effort) => listed.includes(effort) && mapped[effort] !== REASONING_EFFORT_OMIT_SENTINEL,
  )
}

/** The effort to send; undefined for none. */
export function mapReasoningEffort(
  profile: CompatibilityProfile,
  model: string,
  requested: string,
): string | undefined {
  const efforts = configuredReasoningEfforts(profile, model)
  if (efforts?.length === 0) return undefined
  const map = effortMap(profile, model)
  const wanted = requested === 'ultra' ? 'max' : requested
  const direct = map[wanted]
  if (direct !== undefined) return orNone(direct)
  if (wanted === 'none' && efforts?.includes(wanted)) return wanted
  if (!isEffort(wanted)) return undefined
  const clamped = clamp(wanted, efforts?.filter(isEffort) ?? CODEX_SCALE)
  const effort = clamped === 'ultra' ? 'max' : clamped
  return orNone(map[effort] ?? effort)
}

/** The asked effort, or the nearest one that the model offers. What is no effort stays as it is. */
export function clampEffort(asked: string, offered: readonly string[] = []): string {
  const known = offered.filter(isEffort)
  const effort = known.length && isEffort(asked) ? clamp(asked, known) : asked
  return effort === 'ultra' ? 'max' : effort
}

const effortMap = (profile: CompatibilityProfile, model: string) =>
  forModel(profile.modelReasoningEffortMap, model) ?? profile.reasoningEffortMap ?? {}

const orNone = (effort: string) => (effort === REASONING_EFFORT_OMIT_SENTINEL ? undefined : effort)

/** The highest effort that is not above the wanted one, else the lowest there is. */
function clamp(wanted: ReasoningEffort, efforts: readonly ReasoningEffort[]): ReasoningEffort {
  const rank = (effort: ReasoningEffort) => REASONING_EFFORTS.indexOf(effort)
  const sorted = [...efforts].sort((a, b) => rank(a) - rank(b))
  return sorted.findLast((effort) => rank(effort) <= rank(wanted)) ?? sorted[0] ?? wanted
}
