/*
 * Joins the rows of the list with the user's favourites, remembered settings and agent choices,
 * and turns edits into store writes or a new selection. What pick returns for a line is the base:
 * change and reset start from it, and favourites are compared through it. An edit ends in the
 * favourites, the model memory or the local agents state, and reaches onSelect where the line is
 * in force.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { useState } from 'react'
import { changeFavorite, favoriteOf, isSameFavorite, modelFavorites, toggleFavorite } from '../../stores/modelFavorites'
import { forgetModel, modelMemory, rememberModel } from '../../stores/modelMemory'
import { useStore } from '../../ui/useStore'
import { findRow, type ModelPick, type ModelRowGroup, rowKey } from './modelRows'
import { type ModelItem, pickerFor, pickRow, type RowPick, recommendedPick } from './rowSettings'

/** How each line of the list would run, and what can be done to that. */
export function useModelActions(
  groups: readonly ModelRowGroup[],
  selected: ModelPick | undefined,
  onSelect: (pick: ModelPick) => void,
  keepsAgent = false,
) {
  const [agents, setAgents] = useState<Readonly<Record<string, AgentKind>>>({})
  const { items: favorites } = useStore(modelFavorites())
  // The value goes unused; the subscription renders the list anew when the memory changes.
  useStore(modelMemory())
  const selectedRow = selected && findRow(groups, selected)
  const pick = pickerFor({ selected, selectedRow, agents, keepsAgent })
  // Favourites are models of this computer.
  const isHere = selectedRow && !selectedRow.computer
  // Stays undefined for a selection on another computer, so no favourite counts as chosen then.
  const current = selected && isHere ? favoriteOf({ ...selected, providerId: selectedRow.provider.id }) : undefined

  // A row is chosen whatever its agent or effort, while a favourite must match what is in force.
  const isChosen = (item: ModelItem): boolean =>
    item.kind === 'row'
      ? selectedRow !== undefined && rowKey(item.row) === rowKey(selectedRow)
      : current !== undefined && isSameFavorite(favoriteOf(pick(item)), current)
  const isStarred = (item: ModelItem): boolean =>
    item.kind === 'favorite' ||
    (!item.row.computer && favorites.some((known) => isSameFavorite(known, favoriteOf(pick(item)))))
  const toggleStar = (item: ModelItem): void => {
    if (item.row.computer) return
    const preference = modelFavorites()
    const config = item.kind === 'favorite' ? item.favorite : favoriteOf(pick(item))
    preference.set(toggleFavorite(preference.getSnapshot(), config))
    // A session that runs as the favourite says goes back to what the catalog proposes.
    if (item.kind === 'favorite' && isChosen(item)) onSelect(recommendedPick(item.row, pick(item).agent))
  }

  /** What is in force changes at once; anything else waits until it is chosen. */
  const apply = (item: ModelItem, next: RowPick): void => {
    const { agent, providerId, modelId, effort, fastMode: fast } = next
    if (item.kind === 'favorite') {
      const preference = modelFavorites()
      preference.set(changeFavorite(preference.getSnapshot(), item.favorite.uid, favoriteOf(next)))
    } else if (!isChosen(item)) {
      // The agent lives as long as this component does; effort and fast mode go to the model
      // memory.
      setAgents({ ...agents, [rowKey(item.row)]: agent })
      rememberModel(agent, providerId, modelId, { ...(effort ? { effort } : {}), fast })
    }
    // Both sides of the comparison come from this render, so a favourite that was in force still
    // counts as such after the store has changed above.
    if (isChosen(item)) onSelect(next)
  }
  const change = (item: ModelItem, { agent, ...patch }: Partial<RowPick>): void => {
    const before = pick(item)
    // With another agent the rest of the patch is dropped: pickRow takes effort and fast mode from
    // the defaults for that agent.
    if (!agent || agent === before.agent) apply(item, { ...before, ...patch })
    else if (item.kind === 'favorite' || isChosen(item)) apply(item, pickRow(item.row, agent))
    else setAgents({ ...agents, [rowKey(item.row)]: agent })
  }
  const reset = (item: ModelItem): void => {
    // The agent stays; effort and fast mode go back to the proposal for it.
    const next = recommendedPick(item.row, pick(item).agent)
    if (item.kind === 'favorite') apply(item, next)
    else {
      forgetModel(next.agent, next.modelId)
      if (isChosen(item)) onSelect(next)
    }
  }
  return { pick, isChosen, isStarred, toggleStar, change, reset }
}
