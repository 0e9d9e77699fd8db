/*
 * English account texts, from signing in to the profile and balance. Signing out has a plain
 * question and a stronger set of texts, which warns that running tasks are interrupted and unsent
 * input is lost before offering "Log out anyway".
 */
import type { Translated } from '../translated.ts';
import type { user as zh } from '../zh/user.ts';

export const user: Translated<typeof zh> = {
  title: 'Account',
  username: 'Username',
  login: 'Login',
  logout: 'Log out',
  logoutConfirm: 'Log out of your account?',
  logoutWithRunningTasks: 'Log out now?',
  logoutRunningTasksDesc: 'Tasks are still running. Logging out now will interrupt them.',
  logoutDiscardsText: 'What you have typed into a form or web page was not submitted, and will be lost.',
  forceLogout: 'Log out anyway',
  deleteAccount: 'Delete account',
  notLoggedIn: 'Not logged in',
  visitor: 'Guest',
  inputUsername: 'Enter a username',
  profileTitle: 'Profile',
  changeAvatar: 'Change picture',
  balance: 'Account balance',
  balanceTip: 'Keep your work going...',
  recharge: 'Recharge',
};
