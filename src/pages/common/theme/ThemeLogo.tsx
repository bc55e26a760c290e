/*
 * Draws the logo that the current theme brings, cut to its visible part, and follows changes of
 * theme through a small store over the theme service.
 */
import { useState } from 'react'
import { useStore } from '../../ui/useStore'
import { themeService } from './ThemeService'
import { viewBoxOf } from './themeBrand'

const currentLogo = {
  subscribe: (listener: () => void) => themeService.onDidChangeTheme(listener),
  getSnapshot: () => themeService.getCurrentTheme()?.brand?.logo,
}

/** The logo of the user's theme, when it has one. */
export function ThemeLogo({ className }: { readonly className: string | undefined }) {
  const logo = useStore(currentLogo)
  const [missing, setMissing] = useState<string>()
  // The failed address is kept and not a mere flag, so a theme with another logo gets its own try.
  if (!logo || logo.src === missing) return null
  const style = { objectViewBox: viewBoxOf(logo) }
  return <img src={logo.src} alt="" className={className} style={style} onError={() => setMissing(logo.src)} />
}
