import { request } from './define'

/** What programs of agents ask for. Only the app's own windows may answer: a line between devices can be read on its way. */
export const programInputChannels = {
  programInput: {
    /** False: the program waits no more. */
    submit: request<(requestId: string, text: string) => boolean>('maker:program-input:submit'),
  },
}
