import { useState } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { SegmentedControl } from '../../ui/SegmentedControl'
import { HubAddress } from './hub/HubAddress'
import { SkillHub } from './hub/SkillHub'
import { LocalSkills } from './LocalSkills'

/** The skills of this computer and, where the user has named a hub, those that others have published there. */
export function SkillSettings() {
  const t = useText()
  const { skillhub, skills } = hostBridge
  const { answer: address, read } = useHostAnswer(skillhub.getAddress)
  const { answer: updates = [], read: readUpdates } = useHostAnswer(skillhub.sync, skills.onChanged)
  const [view, setView] = useState<'here' | 'hub'>('here')
  const isInHub = Boolean(address) && view === 'hub'
  return (
    <>
      {address && (
        <div>
          <SegmentedControl
            aria-label={t('skills.hub.view')}
            value={view}
            onValueChange={setView}
            options={[
              { value: 'here', label: t('skills.hub.here') },
              { value: 'hub', label: t('skills.hub.title') },
            ]}
          />
        </div>
      )}
      {isInHub ? <SkillHub updates={updates} /> : <LocalSkills updates={updates} />}
      {address !== undefined && !isInHub && (
        <HubAddress
          address={address}
          onChanged={() => {
            void read()
            void readUpdates()
          }}
        />
      )}
    </>
  )
}
