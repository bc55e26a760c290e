/*
 * Builds the page on which a folder and an agent are chosen and the customizations found are
 * shown. The list is read per folder and holds the entries of several agents, so changing the
 * agent only filters again. After something was carried over, onDone reads the list anew.
 */
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { FolderCog, FolderSearch } from 'lucide-react'
import { useState } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { useText } from '../../texts'
import { BusyNote } from '../../ui/BusyNote'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { SegmentedControl } from '../../ui/SegmentedControl'
import unseen from '../../ui/unseen.module.css'
import { useChosenFolder } from '../useChosenFolder'
import { CarryOver } from './CarryOver'
import { CustomizationGroups } from './CustomizationGroups'
import styles from './customizations.module.css'
import { FolderChoice } from './FolderChoice'
import { useCustomizations } from './useCustomizations'

/** What each agent finds for a folder, and what of it another agent can have as well. */
export function CustomizationSettings() {
  const t = useText()
  const { recent, folder, choose } = useChosenFolder()
  // Part of the keys below. CarryOver detects only on mounting, so another agent or folder has to
  // make a new one; the groups start cut again with another agent.
  const [agent, setAgent] = useState<AgentKind>('claude-code')
  // During a new read, items that are still there stay visible: the busy note appears only without
  // any, and the empty state waits until reading is over.
  const { list, isReading, failure, read } = useCustomizations(folder)
  // Nothing is drawn until the recent folders are known. This comes after all hooks, which must
  // run on each render.
  if (!recent) return null

  // Goes to one of two places: beside the agent control once there is a folder, otherwise into the
  // empty state as its action.
  const choice = <FolderChoice folder={folder} recent={recent} onChoose={choose} />
  // Without a list this is empty, so the empty state also asks for the list itself; otherwise it
  // would claim that nothing was found before anything was read.
  const items = list?.items.filter(({ agentKind }) => agentKind === agent) ?? []
  const errors = list?.errors.filter(({ agentKind }) => agentKind === agent) ?? []
  const name = AGENT_NAMES[agent]
  return (
    <>
      <p className={styles.intro}>{t('customizations.intro')}</p>
      {folder ? (
        <div className={styles.choices}>
          <SegmentedControl
            aria-label={t('customizations.agent')}
            value={agent}
            onValueChange={setAgent}
            options={AGENT_KINDS.map((value) => ({ value, label: AGENT_NAMES[value] }))}
          />
          {choice}
        </div>
      ) : (
        <EmptyState
          icon={<FolderSearch size={28} />}
          title={t('customizations.noFolder')}
          text={t('customizations.noFolderText')}
          actions={choice}
        />
      )}
      <p role="status" className={unseen.unseen}>
        {isReading
          ? t('customizations.reading')
          : list && t('customizations.found', { agent: name, count: items.length })}
      </p>
      {isReading && !items.length && <BusyNote>{t('customizations.reading')}</BusyNote>}
      {failure && (
        <div role="alert">
          <EmptyState
            compact
            title={t('customizations.notRead')}
            text={failure}
            actions={<Button onClick={() => void read()}>{t('customizations.again')}</Button>}
          />
        </div>
      )}
      {folder && list && agent !== 'pi' && (
        <CarryOver key={`${agent} ${folder}`} folder={folder} agent={agent} onDone={() => void read()} />
      )}
      {folder && list && !isReading && !items.length && !errors.length && (
        <EmptyState
          icon={<FolderCog size={28} />}
          title={t('customizations.empty')}
          text={t('customizations.emptyText', { agent: name })}
        />
      )}
      {folder && list && <CustomizationGroups key={agent} folder={folder} items={items} errors={errors} />}
    </>
  )
}
