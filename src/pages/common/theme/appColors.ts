/*
 * Fills the one shared registry while the module loads; an id listed twice would throw here.
 */
import { THEME_COLORS } from '@marnu/maker-shared/themeColors'
import { ColorRegistry } from './colorRegistry'

export const appColors = new ColorRegistry()
for (const [id, light, dark, description] of THEME_COLORS) appColors.registerColor(id, { light, dark }, description)
