import type { PageTheme } from './ThemeService'

// The registry holds the colours of both: a built-in theme only adds what differs.
export const lightTheme: PageTheme = {
  id: 'marnu-light',
  name: 'MARNU Light',
  type: 'light',
  family: 'marnu',
  colors: {},
}
export const darkTheme: PageTheme = { id: 'marnu-dark', name: 'MARNU Dark', type: 'dark', family: 'marnu', colors: {} }
