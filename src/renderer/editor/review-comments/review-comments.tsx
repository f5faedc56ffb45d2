/*
 * Puts a card below each commented line of a file and a field below each line where a new comment
 * was begun. All texts live in the draft store, so what is typed goes there and comes back through
 * the observer. Whether a comment shows as text or as a field depends on whether the store has an
 * unfinished change for its id. After a card is finished, cancelled or deleted, the focus returns
 * to the editor.
 */
import './comments.css'
import { observer } from 'mobx-react-lite'

import { askForFocus } from '../../core/focus/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { findLine, type UnfinishedComment } from '../../stores/draft-comments/index.ts'
import type { CodeEditor, EditorAtHand } from '../editors/index.ts'
import { CommentInput, CommentWidget } from './comment-card.tsx'
import { LineZone } from './line-zone.tsx'
import { useCommentGlyphs } from './use-comment-glyphs.ts'

interface ReviewCommentsProps {
  /** The modified side of a diff. */
  side: EditorAtHand<CodeEditor>
  filePath: string
}

/** Shows the task's comments on a file below their lines, and lets the person add more. */
export const ReviewComments = observer(({ side, filePath }: ReviewCommentsProps) => {
  const { draftComments } = useProvisionedTask()
  const { editor } = side
  const comments = draftComments.getCommentsForFile(filePath)
  const unfinished = draftComments.getNewCommentsForFile(filePath)

  // Starts a comment on a line, or goes on with one: text that was already begun there is written
  // back unchanged, so a second click on the glyph does not empty the field.
  const begin = (lineNumber: number) => {
    // Stored along with the number, so that `add` can look for the line by its text later.
    const lineContent = editor.getModel()?.getLineContent(lineNumber)
    const known = unfinished.find(each => each.lineNumber === lineNumber)
    draftComments.write({ filePath, lineNumber, lineContent, text: known?.text ?? '' })
    editor.revealLineInCenterIfOutsideViewport(lineNumber)
    // Must be the same name as the `place` of the field for new comments below, or the request
    // would not reach it.
    askForFocus(`comment on line ${lineNumber}`)
  }
  useCommentGlyphs(
    side,
    unfinished.map(({ lineNumber }) => lineNumber),
    begin,
  )
  // Discarding takes the field away, and the focus with it, so the editor gets it.
  const leave = (comment: UnfinishedComment) => {
    draftComments.discard(comment)
    editor.focus()
  }
  // The text may have changed since the comment was begun, so the line is looked up again before
  // the comment is added. Without a model, the old number has to do.
  const add = (comment: UnfinishedComment, content: string) => {
    const model = editor.getModel()
    const lineNumber = model ? findLine(model.getLinesContent(), comment) : comment.lineNumber
    // If there are too many comments, the text stays in the field. The store has shown an error.
    if (draftComments.addComment({ ...comment, lineNumber, content }) !== undefined) leave(comment)
  }

  return (
    <>
      {comments.map(({ id, lineNumber, content }) => {
        const change = draftComments.getUnfinished(id)
        // The `id` marks what is written as a change of this comment. Entries for new comments are
        // told apart by their line.
        const comment = { id, filePath, lineNumber }
        return (
          <LineZone key={id} codeEditor={editor} lineNumber={lineNumber}>
            {change ? (
              <CommentInput
                isChange
                lineNumber={lineNumber}
                text={change.text}
                place={`comment ${id}`}
                onWrite={text => draftComments.write({ ...comment, text })}
                onSubmit={text => {
                  // Updated first, then the unfinished change is dropped, which turns the field
                  // back into the finished comment.
                  draftComments.updateComment(id, text)
                  leave(change)
                }}
                onCancel={() => leave(change)}
              />
            ) : (
              <CommentWidget
                lineNumber={lineNumber}
                content={content}
                onEdit={() => {
                  // Writing the present content as an unfinished change is what swaps the text for
                  // a field. The field then takes the focus under the same name.
                  draftComments.write({ ...comment, text: content })
                  askForFocus(`comment ${id}`)
                }}
                onDelete={() => {
                  // The button that was pressed goes away with the card, so the focus needs a new
                  // place.
                  draftComments.deleteComment(id)
                  editor.focus()
                }}
              />
            )}
          </LineZone>
        )
      })}
      {unfinished.map(comment => (
        <LineZone key={comment.lineNumber} codeEditor={editor} lineNumber={comment.lineNumber}>
          <CommentInput
            lineNumber={comment.lineNumber}
            text={comment.text}
            place={`comment on line ${comment.lineNumber}`}
            onWrite={text => draftComments.write({ ...comment, text })}
            onSubmit={text => add(comment, text)}
            onCancel={() => leave(comment)}
          />
        </LineZone>
      ))}
    </>
  )
})
