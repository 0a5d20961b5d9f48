const GAP = 6;

/** Under its button, their right edges in line; over it where there is no room below. */
export function placeMenu(
  button: { right: number; top: number; bottom: number },
  menu: { width: number; height: number },
  room: { width: number; height: number },
  margin: number,
): { left: number; top: number } {
  const left = Math.min(button.right, room.width - margin) - menu.width;
  const below = button.bottom + GAP;
  const top = below + menu.height > room.height - margin ? button.top - GAP - menu.height : below;
  return { left: Math.max(margin, left), top: Math.max(margin, top) };
}
