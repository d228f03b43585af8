import type { Router } from 'vue-router'
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import { surfaceRouteQuery } from '../../conversation/domain/surface-route-query.ts'
import type {
  CommandExecutionContext,
  ConversationCommand,
  ConversationCommandAck,
  ConversationCommandPort,
} from '../commands/conversation-command.ts'

/** Where commands lead that only move the page. */
export interface NavigationGateway {
  openActivity(target: { conversationId: string; activityId: string }): Promise<NavigationResult | undefined>
  openSurface(target: {
    conversationId: string
    surface: string
    resourceId?: string
  }): Promise<NavigationResult | undefined>
}

/** Names what was done. */
export interface NavigationResult {
  owner_command_id?: string
  ownerCommandId?: string
}

export class NavigationCommandExecutor implements ConversationCommandPort {
  readonly #gateway: NavigationGateway
  readonly #now: () => number

  constructor(gateway: NavigationGateway, now: () => number = Date.now) {
    this.#gateway = gateway
    this.#now = now
  }

  async execute(
    command: ConversationCommand,
    { cancellation }: Pick<CommandExecutionContext, 'cancellation'>,
  ): Promise<ConversationCommandAck> {
    if (cancellation.cancelled) throw new ConversationApplicationError('cancelled', 'Navigation command was cancelled')
    const result = await this.#navigate(command)
    if (!result) {
      throw new ConversationApplicationError('owner_rejected', `The desktop shell cannot execute ${command.type}`)
    }
    const { owner_command_id, ownerCommandId = '' } = result
    return {
      commandId: command.commandId,
      status: 'accepted',
      owner: 'desktop-shell',
      ownerCommandId: (owner_command_id ?? ownerCommandId).trim() || command.commandId,
      acceptedAt: this.#now(),
    }
  }

  async #navigate(command: ConversationCommand): Promise<NavigationResult | undefined> {
    const { conversationId } = command
    if (command.type === 'activity.open') {
      return this.#gateway.openActivity({ conversationId, activityId: command.activityId })
    }
    if (command.type !== 'surface.open') return undefined
    const { surface, resourceId } = command
    return this.#gateway.openSurface({ conversationId, surface, ...(resourceId !== undefined && { resourceId }) })
  }
}

/** An activity has an address of its own, to which the user can come back. Panels belong to the conversation's. */
export function routeNavigationGateway(router: Pick<Router, 'push' | 'replace' | 'currentRoute'>): NavigationGateway {
  return {
    async openActivity({ conversationId, activityId }) {
      await router.push(`${conversationPath(conversationId)}/activities/${encodeURIComponent(activityId)}`)
      return { owner_command_id: `navigation:activity:${activityId}` }
    },
    async openSurface({ conversationId, surface, resourceId }) {
      const query = surfaceRouteQuery(router.currentRoute.value.query, surface, resourceId)
      await router.replace({ path: conversationPath(conversationId), query })
      return { owner_command_id: `navigation:surface:${surface}:${resourceId ?? ''}` }
    },
  }
}

function conversationPath(conversationId: string): string {
  return `/workbench/conversations/${encodeURIComponent(conversationId)}`
}
