import { Store } from '../../ui/Store'

/** The sessions that get a new tag at once, while the editor is open. */
class TagEditorState extends Store<readonly string[] | null> {
  readonly show = (sessionIds: readonly string[] = []): void => this.replace(sessionIds)
  readonly close = (): void => this.replace(null)
}

export const tagEditor = new TagEditorState(null)
export const showTagEditor = tagEditor.show
