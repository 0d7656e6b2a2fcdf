/** The page that plays animations on the stage, served by the shell from the origin of foreign documents. */
export const animationHostPage = 'http://animate.localhost/stage'
