/**
 * Finds the runs of conversation ?1 that count: those on its active branch that nobody has taken back. Whoever needs
 * them adds more conditions with "AND", or asks for their ids within another query.
 */
export const SHOWN_RUNS = `
  WITH RECURSIVE line (branch, last_message, end) AS (
    SELECT branch, ${Number.MAX_SAFE_INTEGER}, ${Number.MAX_SAFE_INTEGER} FROM conversation WHERE id = ?1
    UNION ALL
    SELECT branch.parent, min(last_message, fork_seq), min(end, created_seq)
      FROM line JOIN branch ON branch.id = line.branch
  )
  SELECT run.* FROM run CROSS JOIN line USING (branch)
    WHERE conversation = ?1 AND retracted_seq IS NULL AND message_seq <= last_message AND first_seq < end`
