/** On its own, so that React is set up in the piece that holds it. */
export { createRoot } from 'react-dom/client'
