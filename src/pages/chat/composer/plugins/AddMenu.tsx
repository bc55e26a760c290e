/*
 * Offers what can be added to a message, as one button or as a menu. Without plug-ins to offer,
 * the button attaches files at once; otherwise a menu lists attaching, the plug-ins and the way to
 * their page. The component changes no message itself: it reports the choice through onAttach and
 * onChoose.
 */
import type { GhostComposerEntry } from '@marnu/maker-shared/ghosts/views'
import { Paperclip, Plus, Puzzle } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { PLUGINS_PATH } from '../../../common/places'
import { PluginIcon } from '../../../common/plugins/PluginIcon'
import { visibleText } from '../../../common/visibleText'
import { inUse } from '../../../stores/inUse'
import { useText } from '../../../texts'
import { IconButton } from '../../../ui/IconButton'
import { Menu } from '../../../ui/Menu'
import { useStore } from '../../../ui/useStore'
import { useCallablePlugins } from './useCallablePlugins'

interface AddMenuProps {
  readonly workingDir: string
  /** Another computer has plug-ins of its own. */
  readonly isHere: boolean
  readonly onAttach: () => void
  readonly onChoose: (plugin: GhostComposerEntry) => void
}

/** What a message can take: files, and once there is more than that, a menu of it. */
export function AddMenu({ workingDir, isHere, onAttach, onChoose }: AddMenuProps) {
  const t = useText()
  const navigate = useNavigate()
  // The store is read before isHere is looked at: the other way round, the hook would be skipped
  // on some renders, which React doesn't allow.
  const hasPlugins = useStore(inUse(), ({ plugins }) => plugins) && isHere
  const [isOpen, setOpen] = useState(false)
  // Has to stand above the early return for the same reason. It follows isOpen, which the menu
  // sets through onOpenChange.
  const plugins = useCallablePlugins(workingDir, isOpen)
  if (!hasPlugins) {
    return (
      <IconButton
        label={t('composer.attach.add')}
        tooltipSide="top"
        icon={<Paperclip size={15} />}
        onClick={onAttach}
      />
    )
  }
  return (
    <Menu
      side="top"
      maxHeight={360}
      onOpenChange={setOpen}
      entries={[
        { label: t('composer.attach.add'), icon: <Paperclip size={16} />, onSelect: onAttach },
        { kind: 'heading', label: t('plugins.title') },
        ...plugins.map((plugin) => ({
          label: visibleText(plugin.manifest.name),
          icon: <PluginIcon iconDataUrl={plugin.iconDataUrl} manifest={plugin.manifest} size={16} />,
          // Hands over the whole entry, not just the name shown, as names need not be unique.
          onSelect: () => onChoose(plugin),
        })),
        { label: t('plugins.all'), icon: <Puzzle size={16} />, onSelect: () => void navigate(PLUGINS_PATH) },
      ]}
    >
      <IconButton label={t('plugins.add')} tooltipSide="top" icon={<Plus size={16} />} />
    </Menu>
  )
}
