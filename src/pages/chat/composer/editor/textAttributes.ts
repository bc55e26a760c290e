import { classNames } from '../../../ui/classNames'
import chips from './chips.module.css'

interface MarkedOption {
  readonly menuId: string
  readonly optionId: string | undefined
}

/** What assistive technology is told about a text, and about the menu that its keys move in. */
export const textAttributes = (label: string, className: string | undefined, marked?: MarkedOption) => ({
  role: 'textbox',
  'aria-multiline': 'true',
  'aria-label': label,
  class: classNames(className, chips.chips),
  ...(marked?.optionId && {
    'aria-autocomplete': 'list',
    'aria-controls': marked.menuId,
    'aria-activedescendant': marked.optionId,
  }),
})
