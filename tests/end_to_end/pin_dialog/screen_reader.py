#!/usr/bin/python3
"""Writes what a screen reader tells of the only program on the accessibility bus: first the names of its entry fields, then
the descriptions that change under the focus, and the items of a menu that opens."""
import gi

gi.require_version('Atspi', '2.0')
from gi.repository import Atspi, GLib


def tell(text):
    print(text, flush=True)


def list_fields(control):
    if control.get_role() == Atspi.Role.PASSWORD_TEXT:
        labels = [relation.get_target(0).get_name() for relation in control.get_relation_set()
                  if relation.get_relation_type() == Atspi.RelationType.LABELLED_BY]
        tell(' '.join(labels))
    for i in range(control.get_child_count()):
        list_fields(control.get_child_at_index(i))


def on_change(event):
    if event.source.get_state_set().contains(Atspi.StateType.FOCUSED):
        tell(event.source.get_description())


def on_focus(event):
    if event.detail1 and event.source.get_role() == Atspi.Role.MENU:
        for i in range(event.source.get_child_count()):
            tell(event.source.get_child_at_index(i).get_name())


listeners = [Atspi.EventListener.new(handler) for handler in (on_change, on_focus)]
listeners[0].register('object:property-change:accessible-description')
listeners[1].register('object:state-changed:focused')
list_fields(Atspi.get_desktop(0))
GLib.timeout_add_seconds(30, Atspi.event_quit)
Atspi.event_main()
