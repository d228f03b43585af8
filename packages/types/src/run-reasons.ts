/**
 * Why the agent can't go on, in sentences that its ledger keeps. Pages tell them in the user's language. What stands in
 * braces is filled in.
 */
export const RUN_REASONS = {
  noModel:
    'No model is connected yet. Connect a model provider in the settings, choose a model, and send the message again.',
  ownerHasNoModel: 'The owner of this project has connected no model, so the agent can’t work here.',
  connectionEnded: 'This model connection has ended. Choose another model and send the message again.',
  connectionUnusable: 'This model connection can’t be used. Connect the model again.',
  keyMissing: 'The key of this model connection is missing. Enter it again.',
  keyMisspelt: 'The key of this model connection can’t be right. Enter it again.',
  keyRefused: 'The model provider refuses the key. Enter it again in the settings.',
  keyWanted: 'The model provider wants a key. Enter one in the settings.',
  unpaid: 'The model provider wants to be paid first.',
  unreachable: 'The model provider can’t be reached.',
  busy: 'The model provider can’t answer at the moment.',
  gaveUp: 'The model provider has given up.',
  notAllowed: 'The model provider doesn’t allow this.',
  noSuchModel: 'The model provider has no such model, or its address is wrong.',
  requestRefused: 'The model provider refuses this request.',
  answerForbidden: 'The model provider allows no answer to this.',
  answerCutOff: 'The model provider has cut this answer off.',
  silent: 'The model has been silent for minutes.',
  brokenOff: 'The connection to the model was lost in the middle of its answer.',
  unreadable: 'The answer of the model can’t be read.',
  answeredNothing: 'The model has answered nothing.',
  cutOff: 'The model can’t write more at once. Ask it to go on.',
  noNotes: 'The model has taken no notes.',
  conversationTooLong: 'This conversation is too long for the model.',
  messageTooLong: 'This is too long for the model, which takes about {tokens} tokens at once.',
  noSuchTool: 'The model has called a tool that doesn’t exist.',
  stuck: 'Nothing new came of what the agent did last. Tell it how to go on.',
  manySteps: 'The agent has done very much by now. Tell it whether to go on.',
  goalStuck: 'The last steps have brought nothing new. Tell the agent how to go on. {summary}',
  workspaceShared: 'This workspace is shared as “{name}”. The agent works on it there, until the sharing ends.',
  workspaceBeingShared:
    'This workspace is about to be shared as “{name}”. Until that is done or called off, nothing begins here.',
  diskFull: 'The disk is full or can’t be written. Make room on it, and try again.',
  ownFault: 'The agent has failed for a reason of its own.',
} as const

/** In the result of a failed call: what the model hears in place of the error, and nobody else. */
export const FOR_MODEL = 'for_model'

/** Stands between such a sentence and what the provider has said itself. */
export const PROVIDER_SAYS = ' It says: '
